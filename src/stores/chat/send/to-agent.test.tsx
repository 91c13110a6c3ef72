import { expect, test, vi } from "vitest";
import { A, messagesOf, openChat } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { useChatStore } from "../store.ts";
import type { AgentWaitOptions } from "./options.ts";

const chat = () => useChatStore.getState();
const ask = (text: string, options: AgentWaitOptions = {}, agentId = "main") =>
  chat().sendToAgentAndWait(agentId, text, undefined, undefined, { preserveActiveConversation: true, ...options });

test.each([true, false])(
  "an agent answers while the user talks with another one, aside: %s",
  async (preserveActiveConversation) => {
    const agents = ["main", "writer"].map((id) => ({ id, name: id, isMain: id === "main" }));
    await openChat({ agents });
    const answer = await ask("Hello", { preserveActiveConversation }, "writer");
    expect([answer, chat().activeConversationId, messagesOf(A)]).toEqual([
      { ok: true, summary: "You said: Hello" },
      A,
      [],
    ]);
  },
);

test("what went wrong is said in a word", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { world } = await openChat({
    turns: [
      { when: "fail", steps: [{ fail: { code: "provider_auth" } }] },
      { when: "wait", steps: [{ hold: "mid" }] },
    ],
  });
  const foreign = { text: "Hello", conversationId: "morvane:u1:writer:x" };
  expect(await chat().sendToAgent("main", foreign)).toEqual({ ok: false, error: "invalid-conversation" });
  expect([await ask(" "), await ask("fail"), await ask("wait", { timeoutMs: 50 })]).toEqual(
    ["send-skipped", "send-failed", "timeout"].map((error) => ({ ok: false, error })),
  );
  const waiting = ask("next");
  await until(() => chat().messageQueue[A]);
  await Promise.resolve();
  chat().cancelQueuedMessage(A, chat().messageQueue[A]?.[0] ?? "");
  expect(await waiting).toEqual({ ok: false, error: "interrupted" });
  world.holds.release("mid");
  useConnectionStore.setState({ result: null });
  expect(await ask("Hello")).toEqual({ ok: false, error: "not-connected" });
});
