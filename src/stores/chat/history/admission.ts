import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { rowsOf } from "#src/utils/chat/timeline/host-rows.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isRunning } from "#src/utils/chat/timeline/status-rank.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { getTurnIdForConv } from "../turns.ts";
import { without } from "#src/utils/without.ts";
import { decideHistoryGeneration, type HistoryGenerationSource, readHistoryGenerationAuthority } from "./generation.ts";

/** Devices that serve this name the generation of whatever they say about a session. */
export const STRICT_HISTORY = "chat.session-clear.v1";
const NOTES_PER_REASON = 5;
const notes = new Map<string, number>();

/** Whether the device of now is known to be strict. */
export const accountHistoryStrictProfileObserved = (): boolean =>
  getCurrentLocalServerClient()?.observesReplacementContractSync(STRICT_HISTORY) ?? false;

export const captureHistoryEpoch = (convId: string): number => useChatStore.getState().historyEpochByConv[convId] ?? 0;

type Offered = {
  source: HistoryGenerationSource;
  value: unknown;
  convId: string;
  agentId: string | undefined;
  isStrict?: boolean;
  capturedEpoch?: number;
};

/**
 * The one gate for stored history and account events. "replaced" means that the device began a new transcript: what
 * the old one had brought is gone from the chat. Undefined when the value doesn't count.
 */
export function admitHistory({
  source,
  value,
  convId,
  agentId,
  isStrict = accountHistoryStrictProfileObserved(),
  capturedEpoch = captureHistoryEpoch(convId),
}: Offered): "accepted" | "replaced" | undefined {
  const { historyGenerationByConv, historyEpochByConv } = useChatStore.getState();
  const known = historyGenerationByConv[convId];
  const isChecked = isStrict || known !== undefined;
  // A frame that nobody owns can't be checked.
  if (isChecked && source === "account-event" && agentId === undefined) return undefined;
  const authority = isChecked ? readHistoryGenerationAuthority(source, value, convId, agentId) : { stamp: undefined };
  if ("rejected" in authority) return reject(authority.rejected);
  const state = {
    ...(known !== undefined && { historyGeneration: known }),
    historyEpoch: historyEpochByConv[convId] ?? 0,
  };
  const decision = decideHistoryGeneration(isStrict, state, authority.stamp, capturedEpoch);
  if ("rejected" in decision) return reject(decision.rejected);
  const { advanced, state: after } = decision;
  if (!advanced || after.historyGeneration === undefined) return "accepted";
  useChatStore.setState({
    historyGenerationByConv: { ...historyGenerationByConv, [convId]: after.historyGeneration },
    historyEpochByConv: { ...historyEpochByConv, [convId]: after.historyEpoch },
  });
  // The first generation that is heard of is that of the transcript which is shown.
  if (known === undefined) return "accepted";
  forgetTranscript(convId);
  return "replaced";
}

/** Says of each reason only a few times why something was dropped. */
function reject(reason: string): undefined {
  const count = (notes.get(reason) ?? 0) + 1;
  notes.set(reason, count);
  if (count <= NOTES_PER_REASON) console.warn("[chat] history generation authority rejected", reason, count);
  else if (count === NOTES_PER_REASON + 1)
    console.warn("[chat] further history generation diagnostics suppressed", reason);
}

/** Only what the device can't have stored in the old transcript stays. */
function forgetTranscript(convId: string): void {
  const messages = useChatStore.getState().messagesByConv[convId];
  if (!messages) return;
  const runningTurn = getTurnIdForConv(convId);
  const stays = (message: Message) =>
    isUnsent(message) || isRunning(message) || (runningTurn !== null && message.turnId === runningTurn);
  const gone = messages.filter((message) => !stays(message));
  const lastAt = Math.max(...gone.map(({ createdAt }) => Date.parse(createdAt) || 0));
  useChatStore.setState(({ messagesByConv, historyDeltaCursorByConv, clearedByConv }) => ({
    ...(gone.length > 0 && { clearedByConv: { ...clearedByConv, [convId]: { heardAt: Date.now(), lastAt } } }),
    messagesByConv: { ...messagesByConv, [convId]: messages.filter(stays) },
    historyDeltaCursorByConv: without(historyDeltaCursorByConv, convId),
  }));
  const turnIds = gone.flatMap((message) => [message.turnId, ...rowsOf(message).map(({ turnId }) => turnId)]);
  chatFlows.clearHistoryGenerationArtifactsForSession(
    convId,
    [...new Set(turnIds)].filter((turnId) => turnId !== undefined),
  );
}
