import { expect, test } from "vitest";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { activeTurnTodo } from "./active-turn-todo.ts";

const todo = (...contents: string[]) =>
  ({ items: contents.map((content) => ({ id: content, content, status: "pending" })) }) as Message["todoList"] & object;
const agent = (more: Partial<Message>): Message => ({
  id: "a",
  role: "agent",
  content: "",
  createdAt: "",
  turnId: "t",
  agentStatus: "streaming",
  ...more,
});
const list = todo("Read");

test.each<[string, Message[], boolean]>([
  ["the latest one has steps", [agent({ todoList: list })], true],
  ["an older one of the turn has them", [agent({ todoList: list }), agent({ todoList: todo() }), agent({})], true],
  ["the latest one failed", [agent({ todoList: list }), agent({ agentStatus: "error" })], false],
  ["they are another turn's", [agent({ todoList: list, turnId: "earlier" })], false],
  [
    "a finished one without a turn stands between",
    [agent({ todoList: list }), { ...agent({ agentStatus: "done" }), turnId: "" }],
    false,
  ],
])("the running turn's steps when %s", (_when, messages, isShown) => {
  const running = { activeConversationId: "c", currentTurnId: "t", turnIdBySession: new Map([["c", "t"]]) };
  const state = { ...running, messagesByConv: { c: messages } };
  expect(activeTurnTodo(state)).toBe(isShown ? list : undefined);
  expect(activeTurnTodo({ ...state, activeConversationId: "d" })).toBeUndefined();
});
