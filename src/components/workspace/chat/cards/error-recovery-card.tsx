import { CircleAlert } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { ErrorRecovery } from "#src/stores/chat/timeline/records.ts";

type ErrorRecoveryCardProps = {
  recovery: ErrorRecovery;
  /** Absent where the way out can't be taken from here. */
  onAction?: (() => void) | undefined;
  onRetry?: (() => void) | undefined;
};

/** Why an answer failed, and the ways on. */
export function ErrorRecoveryCard({ recovery, onAction, onRetry }: ErrorRecoveryCardProps) {
  const { t } = useTranslation("chat");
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
              <Button size="sm" variant="outline" onClick={onRetry}>
                {t("bubble.sendAgain")}
              </Button>
            )}
          </div>
        )}
      </div>
    </section>
  );
}
