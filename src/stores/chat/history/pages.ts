import type { ChatActivityPage, LocalServerClient } from "#src/services/local-server/index.ts";
import { activitiesBatch, pageBatch } from "#src/utils/chat/converters/history.ts";
import { replyOfTurn } from "../events/hosts.ts";
import { useChatStore } from "../store.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import type { AppActivity } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { MAX_TURN_ROWS } from "#src/utils/chat/timeline/turn-items.ts";
import { windowGaps } from "#src/utils/chat/timeline/window.ts";
import { agentIdForConversation } from "../turns.ts";
import { without } from "#src/utils/without.ts";
import { foldHistory } from "./fold.ts";
import { isLoading, load } from "./loads.ts";
import { loadTail, PAGE } from "./tail.ts";

const ACTIVITIES = 200;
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

/** Whoever is near the edge asks with every drawing, also of an answer that is just being written. */
const REST_MS = 5000;
/** The edges at which the device has just refused the next page, by conversation. */
const refused = new Map<string, { edge: number; at: number }>();

type Place = NonNullable<Parameters<LocalServerClient["getChatSessionHistory"]>[2]>;

async function loadPage(
  convId: string,
  page: "older" | "newer",
  edge: number | undefined,
  placeAt: (edge: number) => Place,
): Promise<boolean> {
  const agentId = agentIdForConversation(convId);
  if (edge === undefined || !agentId || isLoading(page, convId)) return false;
  const key = `${page} ${convId}`;
  const last = refused.get(key);
  if (last?.edge === edge && performance.now() - last.at < REST_MS) return false;
  refused.delete(key);
  mark(convId, page, true);
  const outcome = await load({
    kind: page,
    agentId,
    convId,
    options: {
      feedbackIsCurrent: () => true,
      feedbackRetry: () => {
        refused.delete(key);
        void (page === "older" ? loadOlderHistory : loadNewerHistory)(convId);
      },
    },
    ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE, ...placeAt(edge) }),
    take: (answer) => foldHistory(convId, (messages, window) => reduce(messages, pageBatch(answer, page, window))),
  });
  if (outcome === "failed") refused.set(key, { edge, at: performance.now() });
  if (!isLoading(page, convId)) mark(convId, page, false);
  if (outcome !== "outdated") return outcome === "loaded";
  return loadTail(agentId, convId);
}

const mark = (convId: string, page: "older" | "newer", isOn: boolean) =>
  useChatStore.setState((state) => {
    const marked = state[MARKS[page]];
    return { [MARKS[page]]: isOn ? { ...marked, [convId]: true } : without(marked, convId) };
  });

/** Steps of turns that have more than the list takes. Else each look at such a turn would ask for all of them again. */
const tooMany = new WeakSet<readonly AppActivity[]>();

/**
 * The steps of one turn that its page had left out, from the first one on. True when they are there. A turn with more
 * than the list takes stays as it is: its newest steps would have to go.
 */
export async function loadTurnActivities(convId: string, turnId: string): Promise<boolean> {
  const agentId = agentIdForConversation(convId);
  const { activities: known = [] } = replyOfTurn(convId, turnId) ?? {};
  if (!agentId || tooMany.has(known)) return false;
  const pages: ChatActivityPage[] = [];
  for (;;) {
    const cursor = pages.at(-1)?.next_cursor;
    const outcome = await load({
      kind: "activities",
      agentId,
      convId,
      turnId,
      ask: (client) => client.getChatSessionTurnActivities(agentId, convId, turnId, { cursor, limit: ACTIVITIES }),
      take: (page) => {
        pages.push(page);
        if (isLast(page) && fit(pages))
          foldHistory(convId, (messages, window) =>
            pages.reduce((all, one) => reduce(all, activitiesBatch(one, window)), messages),
          );
      },
    });
    if (outcome !== "loaded") return false;
    if (!fit(pages)) {
      tooMany.add(known);
      return false;
    }
    if (pages.some(isLast)) return true;
  }
}

const isLast = ({ activities, next_cursor }: ChatActivityPage): boolean => activities.length === 0 || !next_cursor;

const fit = (pages: readonly ChatActivityPage[]): boolean =>
  pages.reduce((rows, { activities }) => rows + activities.length, 0) <= MAX_TURN_ROWS;
