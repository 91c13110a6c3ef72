import { type LocalServerClient } from "#src/services/local-server/index.ts";
import { chatFlows } from "../flows.ts";
import {
  isSessionGoneError,
  isSessionOwnershipMismatchError,
  markConversationUnavailable,
} from "../sessions/availability.ts";
import { acceptDeletion, takeUnsentAlong } from "../sessions/deletion.ts";
import { useChatStore } from "../store.ts";
import { isInSight } from "../view-state/in-sight.ts";
import { without } from "#src/utils/without.ts";
import {
  captureHistoryFailureFeedback,
  clearRouteAfterOwnershipMismatch,
  type LoadFeedback,
  recordFailure,
} from "./failures.ts";
import { captureHistoryRequest } from "./request.ts";

/**
 * "window" is the newest page, or one around a message: what the conversation then consists of. "arrivals" only tell what
 * the device has.
 */
type Kind = "window" | "older" | "newer" | "delta" | "activities" | "arrivals";

/** Of several loads of one kind for one conversation the last one counts. */
const newest = new Map<string, symbol>();
const keyOf = (kind: Kind, convId: string) => `${kind}:${convId}`;

export type LoadOptions = LoadFeedback & {
  /** The load doesn't make the conversation the one that is shown. */
  preserveActiveConversation?: boolean | undefined;
  /** Asked when the load begins, which can be later than the call: who has gone elsewhere by then isn't called back. */
  isStillShown?: (() => boolean) | undefined;
  /** Asks for the newest page even when it is there. */
  forceTail?: boolean | undefined;
  signal?: AbortSignal | undefined;
};

type Load<Answer> = {
  kind: Kind;
  agentId: string;
  convId: string;
  /** For steps of one turn. */
  turnId?: string;
  ask: (client: LocalServerClient) => Promise<Answer>;
  take: (answer: Answer) => void;
  options?: LoadOptions | undefined;
};

/**
 * "outdated": the transcript was replaced since it was asked for, so the newest page has to come first.
 * "dropped": nobody waits for the answer any more.
 */
export type LoadOutcome = "loaded" | "outdated" | "dropped" | "failed";

/** The one road of all history: asks, checks whether the answer still counts, uses it, and tells of failures. */
export async function load<Answer>({
  kind,
  agentId,
  convId,
  turnId = "",
  ask,
  take,
  options = {},
}: Load<Answer>): Promise<LoadOutcome> {
  const request = captureHistoryRequest(agentId, convId);
  if (!request) return "dropped";
  const key = keyOf(kind, convId + turnId);
  const own = Symbol(key);
  const isCurrent = () => newest.get(key) === own && !options.signal?.aborted;
  const tellUser = captureHistoryFailureFeedback(agentId, convId, options);
  newest.set(key, own);
  if (kind === "window") cancelPages(convId);
  try {
    const answer = await ask(request.client);
    if (!isCurrent()) return "dropped";
    const admitted = await request.admit(answer);
    if (!isCurrent() || request.isStale()) return "dropped";
    if (!admitted || (admitted === "replaced" && kind !== "window")) return "outdated";
    take(answer);
    return "loaded";
  } catch (error) {
    if (!isCurrent() || request.isStale()) return "dropped";
    if (isSessionOwnershipMismatchError(error)) clearRouteAfterOwnershipMismatch(convId);
    // A device says much the same of a turn that only it has forgotten.
    else if (kind !== "activities" && isSessionGoneError(error)) {
      const isSeen = isInSight(convId) && useChatStore.getState().messagesByConv[convId] !== undefined;
      if (isSeen) acceptDeletion(convId);
      else {
        takeUnsentAlong(convId);
        markConversationUnavailable(convId);
      }
      void chatFlows.fetchSessions(agentId);
    } else {
      console.warn(`[chat] loading history failed (${kind}):`, error);
      // What somebody waits for must not be missing without a word: the conversation would seem to begin or end there.
      if (kind !== "window" && !options.feedbackIsCurrent) return "failed";
      if (kind !== "window" || !recordFailure(convId, error)) tellUser(error);
    }
    return "failed";
  } finally {
    if (newest.get(key) === own) newest.delete(key);
  }
}

/** A page of the old window must not land in the new one. */
function cancelPages(convId: string): void {
  for (const page of ["older", "newer", "delta"] as const) newest.delete(keyOf(page, convId));
  useChatStore.setState(({ loadingOlderByConv, loadingNewerByConv }) => ({
    loadingOlderByConv: without(loadingOlderByConv, convId),
    loadingNewerByConv: without(loadingNewerByConv, convId),
  }));
}

export const isLoading = (kind: Kind, convId: string): boolean => newest.has(keyOf(kind, convId));
