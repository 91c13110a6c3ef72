import { expect, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { messageCurrentStep, messageProgress } from "../jobs/projection.ts";
import { readOfficeAgentOutputHistory } from "./outputs.ts";

test("a device that keeps no list of files tells of them in its conversations, also when one of them can't be read", async () => {
  const place = {
    ref_id: "r",
    session_id: "trip",
    preview_path: "",
    type: "document",
    size: 22,
    mtime: 1_798_000_000_000,
  };
  const card = (path: string) => ({
    id: path,
    kind: "content.media",
    category: "content",
    v: 1,
    state: "active",
    payload: { source: "produced", items: [{ ...place, path, name: path.slice(1) }] },
  });
  const messages = [
    { id: 1, role: "user", content: "What do we pack?" },
    { id: 2, role: "assistant", content: "This.", chat_attachments: [card("/list.md")] },
    { id: 3, role: "assistant", content: "And a map.", chat_attachments: [card("/map.png")] },
    { id: 4, role: "user", content: "And the tickets?" },
    { id: 5, role: "assistant", content: "Here.", chat_attachments: [card("/tickets.pdf")] },
  ];
  const client = {
    listChatSessions: async () => ["trip", "lost"].map((id) => ({ id, updated_at: 5 })),
    getChatSessionHistory: async (_agent: string, id: string) => {
      if (id === "lost") throw new Error("no such rows");
      return { messages };
    },
  } as unknown as LocalServerClient;
  const { outputs, partial } = await readOfficeAgentOutputHistory(client, "main");
  expect([outputs.map(({ files }) => files.map(({ path }) => path)), partial]).toEqual([
    [["/list.md", "/map.png"], ["/tickets.pdf"]],
    true,
  ]);
});

test("how far a reply is stands in its list, the steps of its task, or with those whom it has asked", () => {
  const step = (label: string, status: string) => ({ label, status });
  const replies = [
    { task: { steps: [step("Read", "completed"), step("Write", "in-progress")] } },
    { subTasks: [step("Scout", "succeeded"), step("Keeper", "running"), step("Chef", "queued")] },
    { task: { steps: [] } },
  ] as unknown as Message[];
  expect(replies.map((reply) => [messageProgress(reply), messageCurrentStep(reply)])).toEqual([
    [{ completed: 1, total: 2 }, "Write"],
    [{ completed: 1, total: 3 }, "Keeper"],
    [undefined, undefined],
  ]);
});
