import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import type { CardAction } from "./card-action.ts";

type RecommendedAppActionButtonProps = {
  action: CardAction;
  progress: number | null;
  name: string;
  /** Says why it can't be pressed. */
  hintId?: string | undefined;
  blocked?: boolean;
  onAction: () => void;
  className?: string;
};

/** Installs, opens or updates. Its place stays the same whatever it says. */
export function RecommendedAppActionButton({
  action,
  progress,
  name,
  hintId,
  blocked = false,
  onAction,
  className,
}: RecommendedAppActionButtonProps) {
  const { t } = useTranslation(["common", "apps"]);
  const percent = progress ?? 0;
  const labels = {
    install: () => t("apps:store.install"),
    unsupported: () => t("apps:store.install"),
    open: () => t("apps:menu.open"),
    update: () => t("apps:store.update"),
    installing: () =>
      progress === null ? t("apps:store.installing") : t("apps:store.installingProgress", { percent }),
    updating: () => (progress === null ? t("apps:store.updating") : t("apps:store.updatingPercent", { percent })),
  };
  const label = labels[action]();
  const isBusy = action === "installing" || action === "updating";
  return (
    <Button
      variant="outline"
      size="sm"
      data-testid="recommended-app-action"
      aria-label={t("actionOn", { action: label, name })}
      aria-describedby={action === "unsupported" || blocked ? hintId : undefined}
      disabled={!isBusy && (blocked || action === "unsupported")}
      // It keeps the focus while it works: else the next press of the key would install the next app.
      aria-disabled={isBusy || undefined}
      className={cn("min-w-[63px] rounded-full px-3.5 tabular-nums", isBusy && "cursor-default", className)}
      onClick={isBusy ? undefined : onAction}
    >
      {label}
    </Button>
  );
}
