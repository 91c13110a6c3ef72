import { CircleAlert, X } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ErrorRecovery } from "#src/utils/chat/timeline/records.ts";

type ErrorRecoveryCardProps = {
  recovery: Pick<ErrorRecovery, "reason" | "degradeInfo" | "cta">;
  /** Absent where the way out can't be taken from here. */
  onAction?: (() => void) | undefined;
  onRetry?: (() => void) | undefined;
  isRetrying?: boolean | undefined;
  /** Why the way on didn't lead anywhere. */
  failure?: string | undefined;
  onDismiss?: (() => void) | undefined;
};

/** Why an answer failed, and the ways on. */
export function ErrorRecoveryCard(props: ErrorRecoveryCardProps) {
  const { recovery, onAction, onRetry, isRetrying = false, failure, onDismiss } = props;
  const { t } = useTranslation(["chat", "common"]);
  const { reason, degradeInfo, cta } = recovery;
  return (
    <section
      role="alert"
      className="flex w-full max-w-[420px] items-start gap-2.5 rounded-card border border-line-strong px-[15px] py-3 text-small"
    >
      <CircleAlert className="mt-0.5 size-4 shrink-0 text-error" strokeWidth={1.75} aria-hidden />
      <div className="grid min-w-0 flex-1 justify-items-start gap-2.5">
        <p className="wrap-anywhere">{reason}</p>
        {degradeInfo && <p className="text-footnote text-tertiary">{degradeInfo}</p>}
        {(onAction ?? onRetry) && (
          <div className="flex flex-wrap gap-2">
            {onAction && cta && (
              <Button size="sm" onClick={onAction}>
                {cta.label}
              </Button>
            )}
            {onRetry && (
              <Button size="sm" variant="outline" busy={isRetrying} onClick={onRetry}>
                {t("chat:bubble.sendAgain")}
              </Button>
            )}
          </div>
        )}
        {failure && <p className="text-footnote text-error">{failure}</p>}
      </div>
      {onDismiss && (
        <IconTooltipButton
          label={t("common:close")}
          className="-mt-0.5 -mr-1.5 grid size-6 shrink-0 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-hover hover:text-primary"
          onClick={onDismiss}
        >
          <X className="size-3.5" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
      )}
    </section>
  );
}
