import { expect, test } from "vitest";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { cardOutcome } from "./card-outcome.ts";
import { choiceState } from "./choice-state.ts";
import { applyFilePermissionResponse } from "./permission-reply.ts";
import { isLatestUnansweredChoiceSource, parseScriptChoices, scriptChoicesOf } from "./script-choices.ts";

const choice = { 选项: "Thursday", price: 3 };

test.for([
  [
    { question: "When?", choices: [choice, { price: 4 }, "no"] },
    { question: "When?", choices: [choice] },
  ],
  ['{"问题":"When?","choices":[{"选项":""}]}', { question: "When?", choices: [{ 选项: "" }] }],
  ["{broken", undefined],
  [[choice], undefined],
  [{ choices: [choice] }, undefined],
  [{ question: "When?", choices: choice }, undefined],
  [{ question: "When?", choices: [{}] }, undefined],
] as const)("a script's result %j offers %j", ([source, offered]) => {
  expect(parseScriptChoices(source)).toEqual(offered);
});

test.each(["output", "detail"] as const)("a script may ask in the %s of its call", (field) => {
  const tool = {
    name: "run",
    status: "success",
    output: "",
    [field]: JSON.stringify({ question: "When?", choices: [choice] }),
  };
  const message: Message = {
    id: "a",
    role: "agent",
    content: "",
    createdAt: "",
    activities: [{ kind: "tool", id: "t", tool }],
  };
  expect(scriptChoicesOf(message)?.question).toBe("When?");
});

test.for([
  [["failed", "sending"], true],
  [["queued"], false],
  [["sent"], false],
  [["failed", "agent"], false],
] as const)("choices that are followed by %j are still open: %s", ([later, isOpen]) => {
  const message = (id: string, role: Message["role"]): Message => ({ id, role, content: "", createdAt: "" });
  const messages = [
    message("source", "agent"),
    ...later.map((status, at) =>
      status === "agent" ? message(`${at}`, "agent") : { ...message(`${at}`, "user"), userStatus: status },
    ),
  ];
  expect(isLatestUnansweredChoiceSource(messages, "source")).toBe(isOpen);
});

const card = { id: "card", role: "agent", content: "", createdAt: "", turnId: "t1", agentStatus: "streaming" } as const;
const done = { ...card, agentStatus: "done" } as const;
const asks = { ...card, awaitingApproval: { approvalId: "a" }, awaitingQuestionItemId: "i2" };
const answered = (content: string, question = "i2", turnId = "t1") => ({ content, replyToItemId: question, turnId });

test.for<[string, Message, string | undefined, Partial<Message>[], object]>([
  ["the agent still talks", card, "i2", [], { state: "early" }],
  ["the agent asks", asks, "i2", [], { state: "open" }],
  ["an answer is under way", asks, "i2", [{ ...answered("Yes"), userStatus: "sending" }], { decision: "confirm" }],
  ["the answer didn't leave", asks, "i2", [{ ...answered("Yes"), userStatus: "failed" }], { state: "open" }],
  ["another turn's question had the same number", asks, "i2", [answered("No", "i2", "t0")], { state: "open" }],
  ["in another language", done, "i2", [answered("Ja")], { state: "answered" }],
  ["the turn was stopped", { ...done, aborted: true }, "i2", [], { state: "lapsed" }],
  ["a later question of the turn is open", asks, "i1", [answered("No", "i1")], { decision: "cancel" }],
  ["the same, and the card names none", asks, undefined, [answered("No", "i1")], { decision: "cancel" }],
  ["the turn ended with the question", done, undefined, [], { state: "open" }],
  ["and was answered", done, undefined, [{ content: "Yes" }, { content: "No" }], { decision: "confirm" }],
  ["the agent went on by itself", done, undefined, [{ role: "agent" }], { state: "lapsed" }],
])("a card on which the user decides, when %s", ([, host, question, later, outcome]) => {
  const messages = later.map((message, at): Message => ({ ...done, id: `${at}`, role: "user", ...message }));
  expect(
    cardOutcome(host, question, [host, ...messages], { confirm: ["好", "Yes"], cancel: ["不要", "No"] }),
  ).toMatchObject(outcome);
});

const wants = { ...card, awaitingClarify: { clarifyId: "c" }, awaitingQuestionItemId: "i2" };

test.for<[string, Message, "answers" | "suggestions", Partial<Message>[], object]>([
  ["the agent still talks", card, "answers", [], { state: "closed" }],
  ["the agent asks", wants, "answers", [], { state: "open" }],
  ["one of them was the answer", done, "answers", [answered("Soup")], { state: "chosen", answer: "Soup" }],
  ["the answer was another", done, "answers", [answered("Nothing")], { state: "closed" }],
  ["an earlier question was answered", wants, "answers", [answered("Yes", "i1")], { state: "open" }],
  ["the turn had an answer and is over", done, "suggestions", [answered("Yes", "i1")], { state: "open" }],
  ["the user said something else", done, "suggestions", [{ content: "Hm" }, { content: "Soup" }], { state: "closed" }],
])("choices that an agent offers, when %s", ([, host, offer, later, state]) => {
  const messages = later.map((message, at): Message => ({ ...done, id: `${at}`, role: "user", ...message }));
  expect(choiceState(host, [host, ...messages], ["Soup", "Rice"], offer)).toMatchObject(state);
});

test("rights are given only as long as the answer holds, and then the agent hears nothing", async () => {
  const done: string[] = [];
  const answer = applyFilePermissionResponse({
    paths: ["/a", "/b", "/c"],
    action: "allowed",
    agentId: "main",
    client: {
      grantPermission: async (path) => void done.push(`grant ${path}`),
      denyPermission: async (path) => void done.push(`deny ${path}`),
    },
    assertScope: () => {
      if (done.length > 0) throw new Error("gone");
    },
    sendReply: async () => done.push("reply"),
  });
  await expect(answer).rejects.toThrow("gone");
  expect(done).toEqual(["grant /a"]);
});
