import { Download, RefreshCw } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { hasActionableUpdate } from "./desktop-update.ts";
import type { UpdateFlow } from "./use-update-flow.ts";

/** Stands beside the account while there is an update to do something about. */
export function UpdateButton({ flow, expanded }: { flow: UpdateFlow; expanded: boolean }) {
  const { t } = useTranslation("profile");
  const { updates, isStarting, handleStartUpdate } = flow;
  if (!hasActionableUpdate(updates)) return null;
  const { phase } = updates.app;
  const isUnderWay = isStarting || phase === "downloading" || phase === "restarting";
  const isReady = phase === "downloaded";
  const label = isUnderWay
    ? t(phase === "restarting" ? "desktopUpdate.restarting" : "desktopUpdate.updating")
    : t(isReady ? "desktopUpdate.installConfirmTitle" : "desktopUpdate.title");
  const Icon = isUnderWay || isReady ? RefreshCw : Download;
  return (
    <IconTooltip label={label}>
      <PlainButton
        aria-label={label}
        disabled={isUnderWay && phase !== "downloading"}
        className={cn(
          "group/update flex h-5 shrink-0 cursor-pointer items-center justify-center gap-1 rounded-full bg-brand-soft text-caption font-medium text-accent transition-[width] disabled:cursor-default data-held:cursor-default data-held:opacity-100",
          !expanded
            ? "absolute right-0.5 bottom-2 w-5"
            : isUnderWay || isReady
              ? "px-2"
              : "w-5 hover:w-auto hover:px-2 focus-visible:w-auto focus-visible:px-2",
        )}
        onClick={handleStartUpdate}
      >
        <Icon aria-hidden className={cn("size-3 shrink-0", isUnderWay && "motion-turn")} />
        {expanded && (isUnderWay || isReady) && (
          <span aria-live="polite" className="max-w-28 truncate">
            {label}
          </span>
        )}
        {expanded && !isUnderWay && !isReady && (
          <span className="hidden group-hover/update:inline group-focus-visible/update:inline">
            {t("desktopUpdate.shortLabel")}
          </span>
        )}
      </PlainButton>
    </IconTooltip>
  );
}
