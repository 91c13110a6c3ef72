import { sameStanding } from "#shared/same-standing.ts";
import { t } from "#src/i18n/index.ts";
import {
  bindDeviceFeedbackCause,
  currentSessionGeneration,
  resolveDeviceErrorFeedback,
} from "#src/services/local-server/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useWorkspaceStore } from "../../workspace/index.ts";
import { conversationActivationPatch } from "../activation.ts";
import { currentChatResourceKey } from "../principal.ts";
import { withRouteRecovery } from "../sessions/availability.ts";
import type { HistoryLoadFailure } from "../state.ts";
import { useChatStore } from "../store.ts";
import { without } from "#src/utils/without.ts";
import { putHistoryLoadFailure } from "./failure-window.ts";

const NOTICE_MS = 8000;

export type LoadFeedback = {
  /** Whether a failure still concerns the user, and what its notice then offers. */
  feedbackIsCurrent?: (() => boolean) | undefined;
  feedbackRetry?: (() => void) | undefined;
};

/** Taken when a load begins. The result tells the user of its failure, if the user still looks at the same. */
export function captureHistoryFailureFeedback(
  agentId: string,
  convId: string,
  { feedbackIsCurrent, feedbackRetry }: LoadFeedback,
): (cause?: unknown) => void {
  const standing = () => {
    const state = useChatStore.getState();
    return {
      isVisible: state.activeConversationId === convId && useWorkspaceStore.getState().currentAgentId === agentId,
      resourceKey: currentChatResourceKey(),
      session: currentSessionGeneration(),
      authority: state.connectorAuthorityEpoch,
      epoch: state.historyEpochByConv[convId],
      revision: state.connectorOverrideRevisionByConv[convId],
    };
  };
  const then = standing();
  const isCurrent = () => then.isVisible && sameStanding(then, standing()) && feedbackIsCurrent?.() !== false;
  return (cause) => {
    if (!isCurrent()) return;
    let retry = feedbackIsCurrent && feedbackRetry;
    const drop = () => {
      retry = undefined;
    };
    const onClick = () => {
      if (!isCurrent() || useChatStore.getState().loadingHistory) return;
      const again = retry;
      drop();
      again?.();
    };
    tellUser("error", t("common:loadFailed"), {
      id: `chat-history-load-failed:${agentId}:${convId}`,
      duration: NOTICE_MS,
      cause,
      ...(retry && { action: { label: t("common:retry"), onClick }, onDismiss: drop, onAutoClose: drop }),
    });
  };
}

/** True when the page itself tells of the failure and offers another try: it has no messages to show instead. */
export function recordFailure(convId: string, cause: unknown): boolean {
  const failure: HistoryLoadFailure = {};
  const isUpgrade = resolveDeviceErrorFeedback(cause).kind === "upgrade";
  if (isUpgrade) bindDeviceFeedbackCause(failure, cause);
  useChatStore.setState(({ historyLoadFailureByConv, activeConversationId }) => ({
    historyLoadFailureByConv: putHistoryLoadFailure(historyLoadFailureByConv, convId, failure),
    ...(activeConversationId === convId && { loadingHistory: false }),
  }));
  const { historyLoadFailureByConv, messagesByConv } = useChatStore.getState();
  return !isUpgrade && historyLoadFailureByConv[convId] === failure && !messagesByConv[convId]?.length;
}

/** The conversation is somebody else's: the page leads away from it. */
export const clearRouteAfterOwnershipMismatch = (convId: string): void =>
  useChatStore.setState((state) => ({
    historyLoadFailureByConv: without(state.historyLoadFailureByConv, convId),
    sessionRouteRecoveryIds: withRouteRecovery(state.sessionRouteRecoveryIds, convId),
    ...(state.activeConversationId === convId && {
      ...conversationActivationPatch(state, null),
      loadingHistory: false,
    }),
  }));
