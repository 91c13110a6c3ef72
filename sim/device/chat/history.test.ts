import { expect, test } from "vitest";
import type { HistoryWatermark } from "#shared/chat-history.ts";
import type { Scenario } from "../scenario/steps.ts";
import { activityPage, historyDelta, historyPage } from "./history.ts";
import { chatStateOf } from "./state.ts";

const nowhere = { before: undefined, after: undefined, around: undefined };

function stored(session: NonNullable<Scenario["sessions"]>[number]) {
  const chat = chatStateOf(1_800_000_000_000, { name: "test", sessions: [session], turns: [] });
  const [only] = chat.sessions.values();
  if (!only) throw new Error("no session");
  return { chat, session: only };
}

test("pages in both directions hold every message once", () => {
  const { chat, session } = stored({ agent: "main", filler: 5000 });
  const all = session.turns.flat().filter(({ kind }) => !kind);
  const ids = (page: ReturnType<typeof historyPage>) => page.messages.filter(({ kind }) => !kind).map(({ id }) => id);

  const back: number[][] = [];
  for (let before: number | undefined; ;) {
    const page = historyPage(chat, session, { ...nowhere, before }, 97);
    back.unshift(ids(page));
    if (!page.has_more) break;
    before = page.oldest_id ?? 0;
  }
  expect(back.flat()).toEqual(all.map(({ id }) => id));

  const middle = historyPage(chat, session, { ...nowhere, around: all[5000]?.id }, 10);
  expect(ids(middle)).toEqual(all.slice(4995, 5005).map(({ id }) => id));
  const next = historyPage(chat, session, { ...nowhere, after: middle.newest_id ?? 0 }, 10);
  expect(ids(next)).toEqual(all.slice(5005, 5015).map(({ id }) => id));
  const end = historyPage(chat, session, { ...nowhere, after: all.at(-1)?.id }, 10);
  expect(end).toMatchObject({ messages: [], has_more: true, has_more_newer: false, newest_id: null });
});

test("a turn with very many steps comes shortened, and its activities hold them all", () => {
  const steps = Array.from({ length: 450 }, (_, at) => ({ tool: `step-${at}` }));
  const { chat, session } = stored({ agent: "main", turns: [{ user: "go", steps }] });
  const page = historyPage(chat, session, nowhere);
  expect(page.messages.map(({ name }) => name).slice(2)).toEqual(steps.slice(-200).map(({ tool }) => tool));
  expect(page.messages[1]).toMatchObject({ role: "assistant", activities_truncated: true });

  const names: unknown[] = [];
  const turnId = page.messages[0]?.turn_id ?? "";
  for (let cursor = "0"; cursor;) {
    const activities = activityPage(chat, session, turnId, Number(cursor));
    names.push(...activities.activities.map(({ name }) => name));
    cursor = activities.next_cursor;
  }
  expect(names).toEqual(steps.map(({ tool }) => tool));
});

test("deltas bring every change once, withdrawn texts too", () => {
  const { chat, session } = stored({
    agent: "main",
    filler: 30,
    turns: [{ user: "go", steps: [{ say: "wrong" }, { reset: true }, { say: "right" }] }],
  });
  const seen: number[] = [];
  let next: HistoryWatermark = { updated_seq: 0, row_key: 0 };
  for (let more = true; more;) {
    const delta = historyDelta(chat, session, next, 7);
    seen.push(...[...delta.messages, ...delta.activities].map(({ id }) => id));
    ({ next, truncated: more } = delta);
  }
  expect(seen.toSorted((a, b) => a - b)).toEqual(session.turns.flat().map(({ id }) => id));
  expect(historyPage(chat, session, nowhere).messages.map(({ content }) => content)).not.toContain("wrong");
  expect(historyDelta(chat, session, next)).toMatchObject({ messages: [], activities: [], next });
});
