import { useTranslation } from "#src/i18n/chat.ts";
import {
  classifyErrorChannel,
  deniesRetryEntry,
  errorCopyCode,
  isKnownErrorCode,
  normalizeErrorCode,
  USER_CREDITS_INSUFFICIENT_CODE,
} from "#src/utils/chat/converters/errors/index.ts";
import type { ErrorRecovery } from "#src/utils/chat/timeline/records.ts";
import { useMessageContext } from "../../bubble/surroundings.ts";
import { CreditGateCard } from "../../cards/credit-gate-card.tsx";
import { ErrorRecoveryCard } from "../../cards/error-recovery-card.tsx";
import { useAttachmentDismiss } from "../dismissal.ts";
import { hasNoticeContent, noticePayload } from "../notice.ts";
import type { AttachmentRendererProps } from "../renderer.ts";
import { OpenAgentNotice } from "./open-agent-notice.tsx";

/** What went wrong in a turn, as the device tells it, and the ways on. */
export function InteractiveNoticeCard(props: AttachmentRendererProps) {
  const { attachment, convId, onNoticeAction, onRetry, suppressNoticeActions = false } = props;
  const { t } = useTranslation(["chat", "notice"]);
  const { hidden, dismiss } = useAttachmentDismiss(attachment, convId);
  const { canRecover } = useMessageContext();
  const notice = noticePayload(attachment.payload);
  if (!notice || hidden || !hasNoticeContent(attachment, suppressNoticeActions)) return null;
  const { cta, recoverable, will_retry: willRetry } = notice;
  if (cta === "open_agent") return <OpenAgentNotice payload={notice} disabled={suppressNoticeActions} />;

  const code = normalizeErrorCode(notice.code);
  const isCredits = code === USER_CREDITS_INSUFFICIENT_CODE;
  const copy = isKnownErrorCode(code) ? errorCopyCode(code, willRetry) : "provider_error";
  const wayOut = cta === "top_up" || cta === "relogin" || cta === "configure_model" ? cta : undefined;
  // Without credits nothing else helps, so that way stays open everywhere.
  const leadsOn = wayOut && onNoticeAction && (canRecover?.(wayOut) ?? true);
  const offersWayOut = leadsOn && (!suppressNoticeActions || isCredits);
  const label = wayOut && t(`notice:errorRecovery.cta.${wayOut}`);
  const offersRetry =
    !suppressNoticeActions &&
    !willRetry &&
    (cta === "retry" || (isCredits && cta === "top_up")) &&
    !deniesRetryEntry(code);
  const recovery: ErrorRecovery = {
    code,
    channel: classifyErrorChannel(code, recoverable),
    errorType: recoverable ? "retryable" : "unrecoverable",
    reason: t(`chat:providerError.${copy}`),
    ...(wayOut && label && { cta: { kind: wayOut, label } }),
  };
  const card = {
    recovery,
    onAction: offersWayOut && label ? () => onNoticeAction(wayOut, label) : undefined,
    onRetry: offersRetry ? onRetry : undefined,
    onDismiss: suppressNoticeActions ? undefined : dismiss,
  };
  return isCredits ? <CreditGateCard {...card} exposureKey={attachment.id} /> : <ErrorRecoveryCard {...card} />;
}
