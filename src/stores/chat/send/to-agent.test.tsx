import { expect, test, vi } from "vitest";
import type { Scenario } from "#sim/device/scenario/steps.ts";
import { A, messagesOf, openChat } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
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

/** Each task is asked for in a conversation of its own and stops before its answer. */
async function busyAgents(count: number) {
  const tasks = Array.from({ length: count }, (_, at) => ({
    convId: `morvane:u1:main:task-${at}`,
    text: `task ${at}`,
  }));
  const scenario: Partial<Scenario> = {
    sessions: [A, ...tasks.map(({ convId }) => convId)].map((id) => ({ agent: "main", id })),
    turns: tasks.map(({ text }) => ({ when: text, steps: [{ hold: text }, { say: `${text} is done` }] })),
  };
  const { world, client } = await openChat(scenario);
  const answers: ReturnType<typeof ask>[] = [];
  for (const { convId, text } of tasks) {
    answers.push(ask(text, { targetConversationId: convId }));
    await world.holds.held(text);
  }
  return { world, client, tasks, answers };
}
const done = (text: string) => ({ ok: true, summary: `${text} is done` });

test("more agents work for other features than there are sockets, and all are heard", async () => {
  const { world, tasks, answers } = await busyAgents(6);
  for (const { text } of tasks) world.holds.release(text);
  expect(await Promise.all(answers)).toEqual(tasks.map(({ text }) => done(text)));
});

test("an answer is told although no socket brought it", async () => {
  const { world, client, tasks, answers } = await busyAgents(5);
  const { convId, text } = tasks[0]!;
  world.holds.release(text);
  const stored = async () => (await client.getChatSessionHistory("main", convId)).messages.at(-1)?.["content"];
  await expect.poll(stored).toBe(done(text).summary);
  // The other four hold all sockets, so only the account's events tell of the end.
  chatFlows.releaseBackgroundTurnTerminal(convId, chat().turnIdBySession.get(convId) ?? "");
  expect(await answers[0]).toEqual(done(text));
});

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
