import { severalAtOnce } from "#shared/several-at-once.ts";
import { i18n, t } from "#src/i18n/chat.ts";
import type { DeviceChatSession, LocalServerClient } from "#src/services/local-server/index.ts";
import { LocalTransportError } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { makeConnectionGuard, useConnectionStore } from "../../connection/index.ts";
import { hiddenAgents } from "../../workspace/hidden-agents.ts";
import { chatSessionViewToConversation, type Conversation } from "#src/utils/chat/converters/conversation.ts";
import { withSkillNames } from "../skill-names.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import { sameData } from "#src/utils/chat/timeline/changes.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { without } from "#src/utils/without.ts";
import { isChatSessionUnavailable } from "./unavailable.ts";
import { changesUnderWay } from "./changes-under-way.ts";
import { noticeGoneChats } from "./missed-deletions.ts";
import { learnEndings } from "./endings.ts";
import { markSeenAsRead } from "./news.ts";

const HANG_UP_PAUSE_MS = 250;
const AT_ONCE = 4;
/** The device notes a turn's end a little later than the page, and by its own clock. */
const SAME_NEWS_MS = 60_000;

/** Of several requests for one list the last one counts. */
const newestFetch = new Map<string, symbol>();

export async function fetchSessions(agentId: string): Promise<void> {
  const connection = useConnectionStore.getState().result;
  if (!connection || hiddenAgents.has(agentId)) return;
  const isOver = makeConnectionGuard(connection.deviceSn);
  const own = Symbol(agentId);
  const isStale = () => isOver() || newestFetch.get(agentId) !== own;
  newestFetch.set(agentId, own);
  useChatStore.setState((state) => loading(state, agentId, true));
  try {
    const views = await listSessions(connection.client, agentId, isStale);
    if (!views || isStale()) return;
    useChatStore.setState((state) => listPatch(state, agentId, views));
    markSeenAsRead();
    learnEndings(connection.deviceSn);
    void noticeGoneChats(connection.client, agentId, views, isOver);
  } catch (error) {
    if (isStale()) return;
    console.warn("[chat] fetchSessions failed:", error);
    useChatStore.setState({ hasListFailed: true });
  } finally {
    if (newestFetch.get(agentId) === own) {
      newestFetch.delete(agentId);
      useChatStore.setState((state) => loading(state, agentId, false));
    }
  }
}

export const fetchSessionsForAgents = (agentIds: readonly string[]): Promise<void> =>
  severalAtOnce([...new Set(agentIds)], AT_ONCE, fetchSessions);

function loading({ sessionsLoadingByAgent }: ChatState, agentId: string, begins: boolean): Partial<ChatState> {
  const now: ChatState["sessionsLoadingByAgent"] = begins
    ? { ...sessionsLoadingByAgent, [agentId]: true }
    : without(sessionsLoadingByAgent, agentId);
  return { sessionsLoadingByAgent: now, loadingSessions: Object.keys(now).length > 0 };
}

/** A connection that was kept open can have died unnoticed; the next one works. */
async function listSessions(client: LocalServerClient, agentId: string, isStale: () => boolean) {
  try {
    return await client.listChatSessions(agentId);
  } catch (error) {
    if (!(error instanceof LocalTransportError) || error.transportCode !== "connection_reset") throw error;
    if (isStale()) return undefined;
    await pause(HANG_UP_PAUSE_MS);
    return isStale() ? undefined : client.listChatSessions(agentId);
  }
}

/** Sessions are made ahead of their first message. Until it comes they are no conversations. */
const isUntouched = ({ title, last_message, created_at, updated_at }: DeviceChatSession) =>
  !title && !last_message && created_at !== undefined && created_at === updated_at;

/** Making one line of a long answer takes so much time that thousands of them would stop the page at each look. */
export const linesOfLong = new Map<string, { of: string; line: string }>();
const LONG = 200;

function rowOf(view: DeviceChatSession, agentId: string): Conversation {
  const length = view.last_message?.length ?? 0;
  if (length < LONG) return chatSessionViewToConversation(view, agentId);
  const of = [view.updated_at, length, i18n.language].join();
  const known = linesOfLong.get(view.id);
  const row = chatSessionViewToConversation(view, agentId, undefined, known?.of === of ? known.line : undefined);
  linesOfLong.set(view.id, { of, line: row.lastMessage });
  return row;
}

function listPatch(state: ChatState, agentId: string, views: readonly DeviceChatSession[]): Partial<ChatState> {
  const { conversationsByAgent, sessionsFetchedAtByAgent, locallyDeletedSessionIds, messagesByConv } = state;
  const deleted = new Set(locallyDeletedSessionIds);
  // Some devices count a conversation as changed only once its first answer is there.
  const { turnStateBySession } = useTurnStateStore.getState();
  const isInUse = (id: string) => turnStateBySession.has(id) || (messagesByConv[id]?.length ?? 0) > 0;
  // One that was listed twice would leave a row that nothing takes away.
  const listed = [...new Map(views.map((view) => [view.id, view])).values()]
    .filter((view) => !deleted.has(view.id) && (!isUntouched(view) || isInUse(view.id)))
    .map((view) => withSkillNames(rowOf(view, agentId)));
  const before = conversationsByAgent[agentId];
  const after = mergeSessionsWithLocalPlaceholders(listed, before ?? [], messagesByConv, deleted);
  const isSame = before?.length === after.length && after.every((row, at) => row === before[at]);
  return {
    sessionsFetchedAtByAgent: { ...sessionsFetchedAtByAgent, [agentId]: Date.now() },
    hasListFailed: false,
    ...(!isSame && { conversationsByAgent: { ...conversationsByAgent, [agentId]: after } }),
  };
}

/** The device's list, but for what this page knows better. Rows that say the same stay the same. */
export function mergeSessionsWithLocalPlaceholders(
  listed: readonly Conversation[],
  existing: readonly Conversation[],
  messagesByConv: ChatState["messagesByConv"],
  deleted: ReadonlySet<string>,
): Conversation[] {
  const known = new Map(existing.map((row) => [row.id, row]));
  const onDevice = new Set(listed.map(({ id }) => id));
  // Another client may have deleted it. What is still to be sent there has to be found.
  const isWorthKeeping = ({ id, isLocalPlaceholder, lastMessage }: Conversation) =>
    (isLocalPlaceholder || messagesByConv[id]?.some(isUnsent)) &&
    !onDevice.has(id) &&
    !deleted.has(id) &&
    !isChatSessionUnavailable(id) &&
    (lastMessage.trim() !== "" || (messagesByConv[id]?.length ?? 0) > 0);
  const rows = listed.map((row) => {
    const before = known.get(row.id);
    const isSameNews =
      row.isRead === false && before?.isRead === false && row.updatedAt < before.updatedAt + SAME_NEWS_MS;
    const ending = isSameNews && before.ending;
    const merged = { ...row, ...titleOf(row, before), ...(ending && { ending }), ...changesUnderWay(row.id) };
    return before && sameData(before, merged) ? before : merged;
  });
  return [...existing.filter(isWorthKeeping), ...rows];
}

/**
 * A device can list a session under its old title for a moment after the user gave it a new one. A list that was read
 * before the session had any title doesn't take it away again.
 */
function titleOf(row: Conversation, before: Conversation | undefined): Partial<Conversation> {
  if (!before?.titleSource) return {};
  const { title, titleSource } = before;
  const isRenamed = titleSource === "rename" && row.titleSource !== "rename";
  if (isRenamed || (!row.titleSource && row.title === t("chat:newSession"))) return { title, titleSource };
  return row.titleSource ? {} : { titleSource };
}
