import { expect, test } from "vitest";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { applyFilePermissionResponse } from "./permission-reply.ts";
import { givenDecision } from "./given-decision.ts";
import { isLatestUnansweredChoiceSource, parseScriptChoices } from "./script-choices.ts";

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

test.for([
  [["Why?", "Yes"], "sent", "confirm"],
  [["No", "Yes"], "sent", "cancel"],
  [["Yes"], "failed", undefined],
  [["Yes, but later"], "sent", undefined],
] as const)("a card that %j followed, %s, is decided: %s", ([said, userStatus, decision]) => {
  const message = (id: string, role: Message["role"]): Message => ({ id, role, content: "Yes", createdAt: "" });
  const later = said.map((content, at): Message => ({ ...message(`${at}`, "user"), content, userStatus }));
  const messages = [message("before", "user"), message("card", "agent"), ...later];
  expect(givenDecision(messages, "card", { confirm: "Yes", cancel: "No" })).toBe(decision);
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
