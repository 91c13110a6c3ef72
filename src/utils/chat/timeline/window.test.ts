import { expect, test } from "vitest";
import type { HistoryBatch } from "./batches.ts";
import type { Message, UserStatus } from "./records.ts";
import { reduce } from "./reduce.ts";
import { evictTurns, windowGaps } from "./window.ts";

const MAX = 2000;
const PAGE = 50;
const STORED = 5000;

/** Row `n` of a conversation in which questions and replies take turns. */
function stored(n: number): Message {
  const reply = n % 2 === 1;
  const id = `hist-${n}`;
  return {
    id,
    role: reply ? "agent" : "user",
    content: `text ${n}`,
    createdAt: "",
    turnId: `turn-${n >> 1}`,
    updatedSeq: n,
    historySources: { messageId: id, rowIds: [id] },
    ...(reply && { agentStatus: "done" as const }),
  };
}
const rows = (from: number, to: number) => Array.from({ length: to - from }, (_, at) => stored(from + at));
const written = (id: string, userStatus: UserStatus): Message => ({
  id,
  role: "user",
  content: id,
  createdAt: "",
  userStatus,
});

function page(messages: Message[], direction: "older" | "newer"): Message[] {
  const numbers = (list: readonly Message[]) =>
    list.filter(({ id }) => id.startsWith("hist-")).map(({ id }) => Number(id.slice(5)));
  const { newerAfter } = windowGaps(messages);
  const edge = direction === "older" ? Math.min(...numbers(messages)) : Number(newerAfter?.id.slice(5)) + 1;
  const [from, to] = direction === "older" ? [Math.max(0, edge - PAGE), edge] : [edge, Math.min(STORED, edge + PAGE)];
  const batch: HistoryBatch = {
    source: "pagination",
    page: direction,
    messages: rows(from, to),
    more: { older: from > 0, newer: to < STORED },
    context: { maxRows: MAX, currentTurnId: "turn-now" },
  };
  return reduce(messages, batch);
}

test("a full window moves through the whole conversation and back, and keeps what the device doesn't have", () => {
  const running: Message[] = [
    { ...written("now", "sent"), turnId: "turn-now" },
    { id: "reply", role: "agent", content: "", createdAt: "", turnId: "turn-now", agentStatus: "streaming" },
  ];
  const unsent = [written("failed", "failed"), written("queued", "queued")];
  const tail: Message[] = [
    ...rows(STORED - PAGE, STORED).with(0, { ...stored(STORED - PAGE), olderMissing: true }),
    ...running,
    ...unsent,
  ];

  const seen = new Set<string>();
  let messages = tail;
  const look = () => {
    for (const { id } of messages) seen.add(id);
    expect(messages.length).toBeLessThanOrEqual(MAX);
    expect(messages.slice(-4).map(({ id }) => id)).toEqual(["now", "reply", "failed", "queued"]);
  };
  while (windowGaps(messages).older) {
    messages = page(messages, "older");
    look();
  }
  expect(messages[0]?.id).toBe("hist-0");
  expect(seen.size).toBe(STORED + 4);

  while (windowGaps(messages).newerAfter) {
    const before = windowGaps(messages).newerAfter;
    messages = page(messages, "newer");
    look();
    expect(windowGaps(messages).newerAfter).not.toBe(before);
  }
  const shown = messages.filter(({ id }) => id.startsWith("hist-"));
  expect(shown.map(({ id }) => id)).toEqual(rows(STORED - shown.length, STORED).map(({ id }) => id));
  expect(windowGaps(messages).older).toBe(true);
});

test.each([
  ["reaches", STORED - 80],
  ["doesn't reach", 0],
])("the newest page closes the gap behind an older part of the conversation that it %s", (_, from) => {
  const past = rows(from, from + PAGE);
  const edge = { ...stored(from + PAGE - 1), newerMissing: true };
  const answered = [stored(STORED), stored(STORED + 1)];
  const snapshot = [...rows(STORED - PAGE, STORED), ...answered];
  const next = reduce([...past.slice(0, -1), edge, ...answered], { source: "tail", snapshot, more: { older: true } });
  expect(windowGaps(next).newerAfter).toBeUndefined();
  expect(next.map(({ id }) => id)).toEqual(rows(from || STORED - PAGE, STORED + 2).map(({ id }) => id));
});

test("who writes while reading in the past finds the question at the end, though the newest page doesn't know it yet", () => {
  const past = [...rows(0, PAGE - 1), { ...stored(PAGE - 1), newerMissing: true }];
  const asked = { ...written("asked", "sent"), turnId: "turn-now" };
  const snapshot = rows(STORED - PAGE, STORED);
  const context = { maxRows: MAX, currentTurnId: "turn-now" };
  const next = reduce([...past, asked], { source: "tail", snapshot, more: { older: true }, context });
  expect(next.map(({ id }) => id)).toEqual([...snapshot, asked].map(({ id }) => id));
});

test.each([
  ["stored", stored(1)],
  ["never loaded", { ...stored(1), id: "reply" }],
])("after more than a page, a turn that ended a moment ago comes again with its own page: %s", (_, reply) => {
  const ended = new Set(["turn-0"]);
  const snapshot = rows(STORED - PAGE, STORED);
  const live = { recentlyEndedTurnIds: ended, endedBeforePage: ended };
  const next = reduce([reply], { source: "tail", snapshot, more: { older: true }, live });
  expect(next.map(({ id }) => id)).toEqual(snapshot.map(({ id }) => id));
  expect(windowGaps(next).older).toBe(true);
});

test("a new turn shows in a full window, and the oldest leaves", () => {
  const delta = { source: "delta", messages: rows(MAX, MAX + 2), context: { maxRows: MAX } } as const;
  const messages = reduce(rows(0, MAX), delta);
  expect([messages[0]?.id, messages.at(-1)?.id, messages.length]).toEqual(["hist-2", `hist-${MAX + 1}`, MAX]);
});

const turns = (...ids: string[]): Message[] =>
  ids.map((turn, at) => ({ id: `${at}`, role: "agent", content: "", createdAt: "", ...(turn && { turnId: turn }) }));

test.each([
  ["whole turns leave from the new end", turns("A", "A", "B", "B", "C"), "newest", 3, undefined, "01"],
  ["whole turns leave from the old end", turns("A", "A", "B", "B", "C"), "oldest", 4, undefined, "234"],
  ["the running turn stays", turns("A", "A", "B", "B", "C"), "newest", 3, "C", "014"],
  ["a message without a turn leaves alone", turns("A", "", ""), "newest", 2, undefined, "01"],
  ["nothing but the running turn and messages without one", turns("", "", "C"), "newest", 1, "C", "012"],
  ["an empty window", turns("A", "B"), "oldest", 0, undefined, ""],
] as const)("window: %s", (_, messages, end, maxRows, preserved, expected) => {
  const kept = evictTurns([...messages], { maxRows }, end, preserved);
  expect(kept.map(({ id }) => id).join("")).toBe(expected);
});
