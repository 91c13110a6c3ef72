import { severalAtOnce } from "#shared/several-at-once.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { toAppMessages } from "#src/utils/chat/converters/history-messages.ts";
import { sessionAttention } from "#src/utils/chat/converters/session-attention.ts";
import { makeConnectionGuard, useConnectionStore } from "../../connection/index.ts";
import { useChatStore } from "../store.ts";
import { useTurnStateStore } from "../turn-state.ts";
import { conversationPatch } from "./rows.ts";

/** At each look; the next one goes on with the older ones. */
const MOST_ASKED = 20;
const AT_ONCE = 2;
const REST_MS = 1000;

/**
 * The device's list doesn't say how the last turn of a conversation has ended, and who wasn't there hasn't heard it. Of
 * those with news the history tells.
 */
export const learnEndings = oneAtATime(async (deviceSn) => {
  const client = useConnectionStore.getState().result?.client;
  const isOver = makeConnectionGuard(deviceSn);
  if (!client || isOver()) return;
  const { conversationsByAgent } = useChatStore.getState();
  const { turnStateBySession } = useTurnStateStore.getState();
  const unknown = Object.values(conversationsByAgent)
    .flat()
    .filter(({ id, isRead, ending }) => isRead === false && !ending && !turnStateBySession.has(id))
    .toSorted((left, right) => right.updatedAt - left.updatedAt)
    .slice(0, MOST_ASKED);
  await severalAtOnce(unknown, AT_ONCE, async ({ agentId, id, updatedAt }) => {
    if (isOver()) return;
    // What the page has of it can be older than the news.
    const messages = await client.getChatSessionHistory(agentId, id, { limit: 1 }).then(
      (page) => toAppMessages(page.messages),
      // One that can't be read is asked for again with the next list.
      () => undefined,
    );
    if (!messages || isOver()) return;
    const attention = sessionAttention(messages);
    const ending = !attention || attention === "sendFailed" ? "answered" : attention;
    // It may have gone on meanwhile.
    useChatStore.setState((state) =>
      conversationPatch(state, agentId, id, (row) => (row.updatedAt === updatedAt ? { ...row, ending } : row)),
    );
  });
}, REST_MS);
