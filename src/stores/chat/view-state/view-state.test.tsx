import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { fillStorage } from "#test/support/full-storage.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { pickConversationToRestore } from "./conversation-choice.ts";
import {
  protectChatTurn,
  setChatDisclosure,
  useChatDisclosure,
  useChatDisclosureStore,
  useChatToolGroupDisclosure,
  useOpenToolDetails,
} from "./disclosure.ts";
import { orderedQueueIds } from "./queue-order.ts";
import { captureChatReadingAnchor, restoreChatReadingAnchor } from "./reading-anchor.ts";
import {
  clearChatScrollMemory,
  clearChatSessionScrollMemory,
  readChatScrollMemory,
  useChatScrollMemoryStore,
  writeChatScrollMemory,
} from "./scroll-memory.ts";
import { chatDisclosureTurnKey } from "./turn-key.ts";

const scopeOf = (sessionId: string) => ({ accountId: "u", deviceSn: "MT-1", sessionId });
const scope = scopeOf("s");
const at = (offset: number) => ({ following: false, anchor: { messageId: "m", index: 0, offset } });

afterEach(() => {
  cleanup();
  clearChatScrollMemory();
  useChatDisclosureStore.getState().reset();
  document.body.replaceChildren();
});

let windows = 0;
/** The module as another window or the next start loads it; everything else stays the one that all tests share. */
const afterRestart = () =>
  import(/* @vite-ignore */ `./scroll-memory.ts?window=${++windows}`) as Promise<typeof import("./scroll-memory.ts")>;

test("200 reading positions outlast a restart, the oldest leave first", async () => {
  for (let session = 0; session < 201; session++) writeChatScrollMemory(scopeOf(`s${session}`), at(session));
  writeChatScrollMemory(scopeOf("s1"), at(-1));
  writeChatScrollMemory(scopeOf("s201"), at(201));
  const restarted = await afterRestart();
  expect(restarted.useChatScrollMemoryStore.getState().positions.size).toBe(200);
  expect(["s0", "s1", "s2", "s3", "s201"].map((id) => restarted.readChatScrollMemory(scopeOf(id)))).toEqual([
    undefined,
    at(-1),
    undefined,
    at(3),
    at(201),
  ]);
});

test("reading positions never take more than their share of the storage", async () => {
  const long = (session: number) => scopeOf(`${session}${"x".repeat(20_000)}`);
  for (let session = 0; session < 20; session++) writeChatScrollMemory(long(session), at(session));
  expect(storage.getString(STORAGE_KEYS.chatScrollMemory)!.length).toBeLessThan(262_200);
  const restarted = await afterRestart();
  expect([restarted.readChatScrollMemory(long(0)), restarted.readChatScrollMemory(long(19))]).toEqual([
    undefined,
    at(19),
  ]);
});

test("two windows keep each other's positions; a cleared session doesn't come back", async () => {
  const other = await afterRestart();
  const { generation } = useChatScrollMemoryStore.getState();
  writeChatScrollMemory(scope, at(1), generation);
  other.writeChatScrollMemory(scopeOf("other"), at(2));
  clearChatSessionScrollMemory("u", "MT-1", "s");
  writeChatScrollMemory(scope, at(3), generation);
  const restarted = await afterRestart();
  expect([readChatScrollMemory(scope), restarted.readChatScrollMemory(scope)]).toEqual([undefined, undefined]);
  expect(restarted.readChatScrollMemory(scopeOf("other"))).toEqual(at(2));
  // One that is open meanwhile goes on being remembered.
  writeChatScrollMemory(scopeOf("other"), at(4), generation);
  expect(readChatScrollMemory(scopeOf("other"))).toEqual(at(4));
});

test("damaged and full storage cost no position of this window", async () => {
  storage.setString(STORAGE_KEYS.chatScrollMemory, '{"version":1,"entries":[{"scope":1},');
  const restarted = await afterRestart();
  expect(restarted.useChatScrollMemoryStore.getState().positions.size).toBe(0);
  const makeRoom = fillStorage();
  writeChatScrollMemory(scope, at(1));
  makeRoom();
  expect(readChatScrollMemory(scope)).toEqual(at(1));
});

/** Rows of 100 pixels below one another in a view of 250; the layout engine of a page, reduced to that. */
function timeline(ids: string[]) {
  const scroller = document.createElement("div");
  const box = (top: number, height: number) => () => new DOMRect(0, top, 100, height);
  Object.defineProperties(scroller, {
    clientHeight: { value: 250 },
    clientWidth: { value: 100 },
    scrollHeight: { get: () => scroller.childElementCount * 100 },
  });
  scroller.getBoundingClientRect = box(40, 250);
  for (const id of ids) {
    const row = document.createElement("div");
    row.id = `chat-message-${id}`;
    row.dataset["chatMessageRow"] = "";
    row.dataset["chatReadingId"] = `r-${id}`;
    row.getBoundingClientRect = () =>
      box(40 + [...scroller.children].indexOf(row) * 100 - scroller.scrollTop, row.hidden ? 0 : 100)();
    scroller.append(row);
  }
  document.body.append(scroller);
  return scroller;
}

test("the reading position follows its message to another place and another name", () => {
  const before = timeline(["rail", "a", "b", "c", "d"]);
  before.scrollTop = 130;
  const anchor = captureChatReadingAnchor(before, ["a", "b", "c", "d"])!;
  expect(anchor).toEqual({ messageId: "a", stableId: "r-a", index: 0, offset: -30 });

  const after = timeline(["older", "old", "hist-1", "b", "c", "d"]);
  expect(restoreChatReadingAnchor(after, anchor)).toBe("missing");
  const renamed = after.children[2] as HTMLElement;
  renamed.dataset["chatReadingId"] = "r-a";
  renamed.hidden = true;
  expect([restoreChatReadingAnchor(after, anchor), after.scrollTop]).toEqual(["waiting", 0]);
  renamed.hidden = false;
  expect([restoreChatReadingAnchor(after, anchor), after.scrollTop]).toEqual(["restored", 230]);
  expect([restoreChatReadingAnchor(after, { ...anchor, offset: -30.4 }), after.scrollTop]).toEqual(["restored", 230]);

  const short = timeline(["a", "b", "c"]);
  expect([restoreChatReadingAnchor(short, { ...anchor, offset: -90 }), short.scrollTop]).toEqual(["waiting", 50]);
});

test("a turn that was looked into stays open until it is closed", () => {
  const { result } = renderHook(() => useChatDisclosure(scope, "t", "turn", false));
  act(() => result.current.protect("hover"));
  expect(result.current.inspected).toBe(false);
  act(() => protectChatTurn(scope, "t", "selection"));
  expect(result.current.expanded).toBe(true);
  act(() => result.current.setExpanded(false));
  expect(result.current.expanded).toBe(false);
});

test("a preview keeps its choices to itself and to the turn they were made for", () => {
  const { result, rerender } = renderHook(({ turn }) => useChatDisclosure(undefined, turn, "item:i", false), {
    initialProps: { turn: "t1" },
  });
  act(() => result.current.setExpanded(true));
  expect(result.current.expanded).toBe(true);
  rerender({ turn: "t2" });
  expect(result.current.expanded).toBe(false);
  expect(useChatDisclosureStore.getState().scopes.size).toBe(0);
});

test("a run of tools follows the newest choice for any of them", () => {
  const { result, rerender } = renderHook(({ ids }) => useChatToolGroupDisclosure(scope, "t", ids, true), {
    initialProps: { ids: ["b", "c"] },
  });
  act(() => result.current.setExpanded(false));
  rerender({ ids: ["a", "b", "c"] });
  expect(result.current.expanded).toBe(false);
  act(() => result.current.setExpanded(true));
  expect(result.current.expanded).toBe(true);
  act(() => setChatDisclosure(scope, "t", "group:b", false, true));
  expect(result.current.expanded).toBe(false);
});

test("only opened details count as open", () => {
  const ids = ["a", "b"];
  const { result } = renderHook(() => useOpenToolDetails(scope, "t", ids));
  const none = result.current;
  act(() => setChatDisclosure(scope, "t", "item:a", false, true));
  expect(result.current).toBe(none);
  act(() => setChatDisclosure(scope, "t", "item:b", true, false));
  expect([...result.current]).toEqual(["b"]);
});

test.each([
  ["m-steer-3-steer-9", "t", JSON.stringify(["t", "steer-cont", "2"])],
  ["hist-7-steer-cont-2", "t", JSON.stringify(["t", "steer-cont", "2"])],
  ["hist-7-steer-cont-1-steer-4", "t", JSON.stringify(["t", "steer-cont", "2"])],
  ["m", "t", "t"],
  ["m-steer-3", undefined, "m-steer-3"],
])("section of %s in turn %s", (id, turnId, key) => {
  expect(chatDisclosureTurnKey({ id, ...(turnId && { turnId }) })).toBe(key);
});

test("waiting messages stand in the queue's order, unknown ones last", () => {
  const user = (id: string, more: Partial<Message>): Message => ({
    id,
    role: "user",
    content: "",
    createdAt: "",
    ...more,
  });
  const messages = [
    user("new", { userStatus: "queued" }),
    user("a", { userStatus: "queued" }),
    user("steering", { userStatus: "sent", steerPendingAt: 1 }),
    user("sent", { userStatus: "sent" }),
  ];
  expect(orderedQueueIds(["steering", "gone", "sent", "a"], messages)).toEqual(["steering", "a", "new"]);
});

test("a gone conversation gives way to the last one, else to the newest that a person began", () => {
  const conversation = (id: string, updatedAt: number): Conversation => ({
    id,
    updatedAt,
    title: "",
    agentId: "a",
    lastMessage: "",
  });
  const all = [conversation("cron_1", 9), conversation("a", 2), conversation("b", 3), conversation("c", 3)];
  expect(pickConversationToRestore(all, "a")?.id).toBe("a");
  expect(pickConversationToRestore(all, "gone")?.id).toBe("b");
  expect(pickConversationToRestore([all[0]!])).toBeNull();
});
