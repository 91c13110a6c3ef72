import { isRecord } from "#shared/readers.ts";
import { bodyText } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { parseCreationRecommendationActionResult, parseCreationRecommendationEnvelope } from "./envelope.ts";
import { type RecommendationActionWord, recommendationActionWord } from "./payload.ts";

/** What became of the user's answers to recommendations, told from the messages of the conversation. */
export type RecommendationAction = { proposalId: string; action: RecommendationActionWord };
export type ActionState = {
  action: RecommendationActionWord;
  /**
   * "unconfirmed": sent, the agent hasn't said yet. "uncertain": its reply ended without a word on it.
   * "reconcile": what would tell isn't loaded, or contradicts itself.
   */
  status: "pending" | "failed" | "unconfirmed" | "uncertain" | "reconcile" | "done";
};
export type ActionAttempt = RecommendationAction & ActionState & { index: number };

export type CardResolution =
  | "idle"
  | "creating"
  | "dismissing"
  | "muting"
  | "unmuting"
  | "unconfirmed"
  | "uncertain"
  | "reconcile"
  | "accepted"
  | "dismissed"
  | "muted"
  | "unmuted";

/** The answer that a user message carries. Its text never counts. */
export function recommendationAction({ role, context }: Message): RecommendationAction | undefined {
  const entries = role === "user" && context ? context.filter(({ kind }) => kind === "creation_recommendation") : [];
  const ref: unknown = entries.length === 1 ? entries[0]?.ref : undefined;
  if (!isRecord(ref)) return undefined;
  const { proposal_id: proposalId } = ref;
  const action = recommendationActionWord(ref["action"]);
  if (!action || typeof proposalId !== "string" || !proposalId.trim() || proposalId.length > 160) return undefined;
  return { proposalId: proposalId.trim(), action };
}

const isSameAction = (one: RecommendationAction, other: RecommendationAction | undefined): boolean =>
  one.proposalId === other?.proposalId && one.action === other.action;

/** Whether a later message shows that the agent has left this answer behind. */
export function endsLegacyActionSegment(later: Message, action: RecommendationAction): boolean {
  if (later.role !== "user") return false;
  const isWaiting = later.userStatus === "queued" || later.userStatus === "sending";
  return isSameAction(action, recommendationAction(later)) || !isWaiting;
}

/** Whether the recommendation's agent answers with results. Older agents only reply. */
function expectsResult(messages: Message[], { proposalId }: RecommendationAction): boolean {
  return messages.some((message) => {
    const { recommendation } =
      message.role === "agent" ? parseCreationRecommendationEnvelope(bodyText(message), { allowExpired: true }) : {};
    return recommendation?.proposalId === proposalId && recommendation.actionReceipts;
  });
}

const results = new WeakMap<Message, ReturnType<typeof parseCreationRecommendationActionResult>>();

/** With each word that comes, all replies are asked again. */
function resultIn(reply: Message) {
  const known = results.get(reply) ?? parseCreationRecommendationActionResult(bodyText(reply));
  results.set(reply, known);
  return known;
}

function statusOf(
  messages: Message[],
  index: number,
  action: RecommendationAction,
  hasUnloadedNewer: boolean,
): ActionState["status"] {
  const { userStatus, recommendationRejection } = messages[index]!;
  if (recommendationRejection || userStatus === "failed") return "failed";
  if (userStatus === "sending" || userStatus === "queued") return "pending";

  const later = messages.slice(index + 1);
  const ending = later.findIndex((message) => endsLegacyActionSegment(message, action));
  const segment = (ending < 0 ? later : later.slice(0, ending)).filter(({ role }) => role === "agent");
  // The agent may say it before it goes on with its work, and end with other words.
  for (const reply of later.filter(({ role }) => role === "agent")) {
    const { result, hasConflictingResult } = resultIn(reply);
    if (hasConflictingResult) return "reconcile";
    if (result && isSameAction(action, result)) return result.status === "accepted" ? "done" : "failed";
  }
  if (hasUnloadedNewer && ending < 0) return "reconcile";
  const last = segment.at(-1);
  const isOver = last ? last.agentStatus !== "thinking" && last.agentStatus !== "streaming" : ending >= 0;
  if (!isOver) return "unconfirmed";
  const isAnswered = last !== undefined && last.agentStatus !== "error" && !last.aborted;
  return isAnswered && !expectsResult(messages.slice(0, index), action) ? "done" : "uncertain";
}

export function actionAttempts(messages: Message[], hasUnloadedNewer: boolean): ActionAttempt[] {
  return messages.flatMap((message, index) => {
    const action = recommendationAction(message);
    return action ? { ...action, index, status: statusOf(messages, index, action, hasUnloadedNewer) } : [];
  });
}

const known = new WeakMap<Message[], Map<boolean, ActionAttempt[]>>();

/** The same list for the same messages, however many cards ask. */
export function cachedActionAttempts(messages: Message[], hasUnloadedNewer: boolean): ActionAttempt[] {
  const lists = known.get(messages) ?? new Map<boolean, ActionAttempt[]>();
  const attempts = lists.get(hasUnloadedNewer) ?? actionAttempts(messages, hasUnloadedNewer);
  known.set(messages, lists.set(hasUnloadedNewer, attempts));
  return attempts;
}

const RESOLUTIONS: Record<RecommendationActionWord, { pending: CardResolution; done: CardResolution }> = {
  create: { pending: "creating", done: "accepted" },
  dismiss: { pending: "dismissing", done: "dismissed" },
  mute_session: { pending: "muting", done: "muted" },
  unmute_session: { pending: "unmuting", done: "unmuted" },
};

export function resolutionFromActionState(state: ActionState | undefined): CardResolution | undefined {
  if (!state) return undefined;
  const { action, status } = state;
  if (status === "failed") return action === "unmute_session" ? "muted" : "idle";
  if (status === "unconfirmed" || status === "uncertain" || status === "reconcile") return status;
  return RESOLUTIONS[action][status === "pending" ? "pending" : "done"];
}
