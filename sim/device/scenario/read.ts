import {
  anything,
  constant,
  count,
  dictionary,
  flag,
  isRecord,
  list,
  oneOf,
  optional,
  or,
  plainRecord,
  record,
  text,
  wholeList,
} from "#shared/readers.ts";
import type { Reader } from "#shared/readers.ts";
import { REPLY_CARDS, type ReplyCards, TOOL_SOURCE_KINDS } from "#shared/chat-history.ts";
import type { Scenario, Step } from "./steps.ts";

const streamed = {
  chunk: optional(count),
  every: optional(count),
  hold: optional(text()),
  holdAfter: optional(count),
};
const branches: Reader<Record<string, Step[]>> = (value) => {
  const read = dictionary(steps)(value);
  return read && Object.keys(read).length === Object.keys(value as object).length ? read : undefined;
};
const todo: Reader<[string, "pending" | "in_progress" | "completed"]> = (value) => {
  const [what, state] = Array.isArray(value) ? (value as unknown[]) : [];
  const read = oneOf("pending", "in_progress", "completed")(state);
  return typeof what === "string" && read ? [what, read] : undefined;
};
const delegated = record({
  goal: text(),
  takes: optional(count),
  status: optional(text()),
  preview: optional(text()),
  log: optional(list(text())),
  hold: optional(text()),
});

const listOrRecord = { list: wholeList(anything), record: plainRecord };
/** Refuses what it doesn't know, so that no card is missing because of a typing error. */
const replyCards: Reader<ReplyCards> = (value) =>
  isRecord(value) &&
  Object.entries(value).every(
    ([name, card]) =>
      Object.hasOwn(REPLY_CARDS, name) && listOrRecord[REPLY_CARDS[name as keyof ReplyCards]](card) !== undefined,
  )
    ? value
    : undefined;

/** How each kind of step is read, by the member that names the kind. */
const kinds: Record<string, Reader<Step>> = {
  think: record({ think: text(), ...streamed }),
  say: record({ say: text(10_000_000), omit: optional(flag), ...streamed }),
  computer: record({
    computer: text(64),
    params: optional(plainRecord),
    on: optional(text()),
    within: optional(count),
    label: optional(text()),
  }),
  tool: record({
    tool: text(),
    args: optional(plainRecord),
    takes: optional(count),
    result: optional(text(10_000_000)),
    status: optional(oneOf("success", "error")),
    source: optional(record({ kind: oneOf(...TOOL_SOURCE_KINDS), id: text(), label: text() })),
    label: optional(text()),
    provider: optional(text()),
    connectorError: optional(plainRecord),
  }),
  uses: (value) =>
    record({
      uses: text(),
      action: text(),
      args: optional(plainRecord),
      result: text(10_000_000),
      works: optional(steps),
      otherwise: optional(steps),
    })(value),
  sees: (value) => record({ sees: text(), otherwise: steps })(value),
  todo: record({ todo: wholeList(todo) }),
  delegate: record({ delegate: wholeList(delegated), by: optional(oneOf("delegation", "agent_call")) }),
  approve: record({ approve: text(), card: optional(replyCards), on: branches }),
  ask: record({ ask: text(), on: branches }),
  card: record({ card: plainRecord }),
  show: record({ show: replyCards }),
  make: record({ make: wholeList(record({ path: text(), size: count })) }),
  compact: record({ compact: oneOf("succeeded", "failed"), takes: optional(count) }),
  reset: record({ reset: constant(true) }),
  drop: record({
    drop: oneOf("cut", "close", "half-open"),
    socket: optional(oneOf("chat", "events", "all")),
    code: optional(count),
    refuse: optional(count),
  }),
  wait: record({ wait: count }),
  fail: record({
    fail: record({
      code: text(),
      message: optional(text()),
      recoverable: optional(flag),
      reason: optional(text()),
    }),
  }),
  end: record({ end: oneOf("stop", "length", "interrupt", "error") }),
  frame: record({ frame: plainRecord }),
  // The last, because texts can hold too.
  hold: record({ hold: text() }),
};

const step: Reader<Step> = (value) => {
  const kind = isRecord(value) && Object.keys(kinds).find((name) => Object.hasOwn(value, name));
  return kind ? kinds[kind]?.(value) : undefined;
};

export const steps: Reader<Step[]> = wholeList(step);

/** Absent is empty; a row that can't be read refuses the whole, so that no typing error goes unseen. */
const rows =
  <T>(row: Reader<T>): Reader<T[]> =>
  (value) =>
    value === undefined ? [] : wholeList(row)(value);

export const scenario: Reader<Scenario> = record({
  name: or(text(), "scenario"),
  device: optional(
    record({
      contractVersion: optional(count),
      storesWhileRunning: optional(flag),
      plainText: optional(flag),
      strictHistory: optional(flag),
      notReady: optional(count),
      noAcks: optional(flag),
      noSnapshots: optional(flag),
      switchesOnly: optional(flag),
      guideStatus: optional(plainRecord),
      features: optional(list(text())),
    }),
  ),
  agents: rows(record({ id: text(), name: text(), isMain: optional(flag) })),
  sessions: rows(
    record({
      agent: text(),
      id: optional(text()),
      title: optional(text()),
      turns: rows(record({ user: optional(text()), quotes: optional(list(plainRecord)), steps })),
      isPinned: optional(flag),
      filler: optional(count),
    }),
  ),
  files: optional(dictionary(text())),
  looksUp: optional(flag),
  turns: rows(record({ when: optional(text()), steps, repeat: optional(flag) })),
});

/** The first step that can't be read, for the author of the file. */
export function unreadableStep(value: unknown): string | undefined {
  if (Array.isArray(value)) return value.map(unreadableStep).find(Boolean);
  if (!isRecord(value)) return undefined;
  const list = Array.isArray(value["steps"]) ? (value["steps"] as unknown[]) : [];
  const bad = list.findIndex((item) => step(item) === undefined);
  if (bad >= 0) return `step ${bad + 1}: ${JSON.stringify(list[bad])?.slice(0, 200)}`;
  return [value["sessions"], value["turns"]].map(unreadableStep).find(Boolean);
}
