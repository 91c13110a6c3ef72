import { CircleCheck, CircleX, TriangleAlert, X } from "lucide-react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Spinner } from "./spinner.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import type { AppVersionRestore } from "#src/services/local-server/domains/app-records.ts";
import { isRestoreTerminal } from "#src/stores/device-apps/restores.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { restoreDetailsText, restoreOutcomeText, restoreProgressText } from "./restore-text.ts";

type AppVersionRestoreStatusLineProps = {
  restore: AppVersionRestore;
  /** The version that is built again, by its time. */
  time: string;
  name: string;
  onDismiss: () => void;
};

/** What becomes of a version that is built again. The outcome stays until the user puts it away. */
export function AppVersionRestoreStatusLine({ restore, time, name, onDismiss }: AppVersionRestoreStatusLineProps) {
  const { t } = useTranslation(["common", "apps"]);
  const isOver = isRestoreTerminal(restore);
  const text = isOver ? restoreOutcomeText(restore, { time, name }) : restoreProgressText(restore);
  const copy = async () => {
    if (await copyTextToClipboard(restoreDetailsText(restore, text))) notify.success(t("apps:versions.restore.copied"));
  };
  return (
    <div
      role="status"
      data-restore-state={restore.state}
      className="mt-1 flex min-h-9 items-start gap-2.5 py-1.5 text-footnote text-secondary"
    >
      <span className="grid h-5 w-4 shrink-0 place-items-center">
        {!isOver ? (
          <Spinner className="size-3.5" />
        ) : restore.cleanup_failed ? (
          <TriangleAlert aria-hidden className="size-4 text-warning" strokeWidth={1.75} />
        ) : restore.state === "succeeded" ? (
          <CircleCheck aria-hidden className="size-4 text-success" strokeWidth={1.75} />
        ) : (
          <CircleX aria-hidden className="size-4 text-error" strokeWidth={1.75} />
        )}
      </span>
      <span className="min-w-0 flex-1 leading-5">{text}</span>
      {isOver && (
        <>
          <button
            type="button"
            className="h-5 shrink-0 cursor-pointer font-medium text-primary hover:underline"
            onClick={() => void copy()}
          >
            {t("apps:versions.restore.details")}
          </button>
          <IconTooltipButton
            label={t("common:close")}
            className="grid size-5 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:text-primary"
            onClick={onDismiss}
          >
            <X aria-hidden className="size-3.5" />
          </IconTooltipButton>
        </>
      )}
    </div>
  );
}
