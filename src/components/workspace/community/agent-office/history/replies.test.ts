import { expect, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { readOfficeAgentReplyHistory } from "./replies.ts";

test("what was said is told without the data for cards, and what is nothing else not at all", async () => {
  const task = '```cron-summary\n{"job_id":"day","name":"What the day holds","schedule":"0 7 * * *"}\n```';
  const messages = [
    { id: 1, role: "user", content: "```cron-summary```?" },
    { id: 2, role: "assistant", content: `${task}\n\nTwo meetings, then nothing.` },
    { id: 3, role: "user", content: "And then?" },
    { id: 4, role: "assistant", content: task },
  ];
  const client = {
    listChatSessions: async () => [{ id: "day", updated_at: 5 }],
    getChatSessionHistory: async () => ({ messages }),
  } as unknown as LocalServerClient;
  const lines = await readOfficeAgentReplyHistory(client, "main");
  expect(lines.map(({ text }) => text)).toEqual(["```cron-summary```?", "Two meetings, then nothing.", "And then?"]);
});
