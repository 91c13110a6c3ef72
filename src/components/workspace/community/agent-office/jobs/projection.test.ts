import { expect, test } from "vitest";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { projectOfficeAgentWork } from "./projection.ts";

test("what an agent asks is known to its end, also with words below it, and while another of its tasks goes on", () => {
  const question = `Which soup? ${"Tomato, leek, onion. ".repeat(20)}`.trim();
  const said = (role: Message["role"], content: string, more = {}) =>
    ({ id: content, role, content, createdAt: "", ...more }) as Message;
  const messages = [
    said("user", "Dinner"),
    said("agent", question),
    said("user", "Soup", { replyToItemId: "i1" }),
    said("user", "Call Ana", { userStatus: "queued" }),
  ];
  const { byAgent } = projectOfficeAgentWork({
    agents: [{ id: "main", name: "Tolv", state: "clarify" } as OfficeAgent],
    conversationsByAgent: {
      main: [{ id: "c", updatedAt: 1 } as Conversation, { id: "other", updatedAt: 2 } as Conversation],
    },
    messagesByConv: { c: messages, other: [said("agent", "Let me look.")] },
    turnIdToSession: new Map([
      ["t", "c"],
      ["t2", "other"],
    ]),
    agentBySession: new Map([
      ["c", "main"],
      ["other", "main"],
    ]),
    turnTimingBySession: new Map([["other", { turnId: "t2", startedAt: 1, lastActivityAt: 2 }]]),
    questions: { main: "c" },
  });
  expect(byAgent.get("main")?.question).toBe(question);
});
