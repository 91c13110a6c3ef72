import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import type { ModelFailureAction } from "#src/stores/workspace/index.ts";
import { useChatTicker } from "../../motion/ticker.ts";

type Recovery = Exclude<ModelFailureAction, "none" | "retry">;
type ModelCatalogStatusProps = {
  /** When the models are asked for again by themselves. */
  nextRetryAt: number | null;
  inFlight: boolean;
  /** The device has asked to be left alone for a while. */
  retryDisabled: boolean;
  action: ModelFailureAction;
  detail?: string | undefined;
  onRetry: () => void;
  onAction: (action: Recovery) => void;
};

/** In place of the model's name: why there is none, and what helps. */
export function ModelCatalogStatus(props: ModelCatalogStatusProps) {
  const { nextRetryAt, inFlight, retryDisabled, action, detail, onRetry, onAction } = props;
  const { t } = useTranslation(["chat", "common"]);
  const recovery = action === "none" || action === "retry" ? undefined : action;
  const isScheduled = nextRetryAt !== null;

  let label = recovery ? t(`modelPicker.recovery.${recovery}.label`) : t("common:errors.loadModelsFailed");
  if (inFlight) label = t("modelPicker.retrying");
  else if (isScheduled) label = t(retryDisabled ? "modelPicker.rateLimitedHint" : "modelPicker.autoRetryHint");
  let operation = isScheduled ? t("modelPicker.retryNow") : t("common:retry");
  if (recovery) operation = t(`modelPicker.recovery.${recovery}.action`);

  const isOff = inFlight || retryDisabled;
  const button = (
    <PlainButton
      aria-label={inFlight || isScheduled ? label : `${label} · ${operation}`}
      disabled={isOff}
      className="flex h-8 min-w-0 cursor-pointer items-center gap-2 rounded-control px-2 text-footnote text-secondary hover:bg-fill disabled:cursor-default data-held:cursor-default data-held:opacity-100"
      onClick={() => (recovery ? onAction(recovery) : onRetry())}
    >
      <span className="truncate">{isOff || !isScheduled ? label : t("modelPicker.temporarilyUnavailable")}</span>
      {!inFlight && isScheduled && <ModelRetryCountdown deadline={nextRetryAt} />}
      {!isOff && <span className="shrink-0 font-medium text-accent underline underline-offset-3">{operation}</span>}
    </PlainButton>
  );
  return detail ? <IconTooltip label={detail}>{button}</IconTooltip> : button;
}

export function ModelRetryCountdown({ deadline }: { deadline: number }) {
  const { t } = useTranslation("chat");
  const count = useChatTicker(({ now }) => Math.max(0, Math.ceil((deadline - now) / 1000)));
  return (
    <span aria-hidden className="shrink-0 text-tertiary tabular-nums">
      {t("modelPicker.autoRetryIn", { count })}
    </span>
  );
}
