import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { activitiesBatch, pageBatch } from "../converters/history.ts";
import { useChatStore } from "../store.ts";
import { placeInHistory } from "../timeline/history-sources.ts";
import { reduce } from "../timeline/reduce.ts";
import { windowGaps } from "../timeline/window.ts";
import { agentIdForConversation } from "../turns.ts";
import { without } from "../without.ts";
import { foldHistory } from "./fold.ts";
import { isLoading, load } from "./loads.ts";
import { loadTail, PAGE } from "./tail.ts";

const ACTIVITIES = 200;
const MOST_ACTIVITY_PAGES = 10;
const MARKS = { older: "loadingOlderByConv", newer: "loadingNewerByConv" } as const;

/** The page before the first message that is there. False when none came. */
export function loadOlderHistory(convId: string): Promise<boolean> {
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const before = messages.map(placeInHistory).find((place) => place !== undefined);
  return loadPage(convId, "older", windowGaps(messages).older ? before : undefined, (place) => ({ before: place }));
}

/** The page behind the message after which some are missing. False when none came. */
export function loadNewerHistory(convId: string): Promise<boolean> {
  const { newerAfter } = windowGaps(useChatStore.getState().messagesByConv[convId] ?? []);
  return loadPage(convId, "newer", newerAfter && placeInHistory(newerAfter), (place) => ({ after: place }));
}

type Place = NonNullable<Parameters<LocalServerClient["getChatSessionHistory"]>[2]>;

async function loadPage(
  convId: string,
  page: "older" | "newer",
  edge: number | undefined,
  placeAt: (edge: number) => Place,
): Promise<boolean> {
  const agentId = agentIdForConversation(convId);
  if (edge === undefined || !agentId || isLoading(page, convId)) return false;
  mark(convId, page, true);
  const outcome = await load({
    kind: page,
    agentId,
    convId,
    ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE, ...placeAt(edge) }),
    take: (answer) => foldHistory(convId, (messages, window) => reduce(messages, pageBatch(answer, page, window))),
  });
  if (!isLoading(page, convId)) mark(convId, page, false);
  if (outcome !== "outdated") return outcome === "loaded";
  return loadTail(agentId, convId);
}

const mark = (convId: string, page: "older" | "newer", isOn: boolean) =>
  useChatStore.setState((state) => {
    const marked = state[MARKS[page]];
    return { [MARKS[page]]: isOn ? { ...marked, [convId]: true } : without(marked, convId) };
  });

/** The steps of one turn that its page had left out. */
export async function loadTurnActivities(convId: string, turnId: string): Promise<boolean> {
  const agentId = agentIdForConversation(convId);
  if (!agentId) return false;
  let cursor: string | undefined;
  for (let page = 0; page < MOST_ACTIVITY_PAGES; page++) {
    const outcome = await load({
      kind: "activities",
      agentId,
      convId,
      turnId,
      ask: (client) => client.getChatSessionTurnActivities(agentId, convId, turnId, { cursor, limit: ACTIVITIES }),
      take: (answer) => {
        foldHistory(convId, (messages, window) => reduce(messages, activitiesBatch(answer, window)));
        cursor = answer.next_cursor;
      },
    });
    if (outcome !== "loaded" || !cursor) return outcome === "loaded";
  }
  return true;
}
