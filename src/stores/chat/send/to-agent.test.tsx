import { afterEach, expect, test, vi } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { Scenario, Step } from "#sim/device/scenario/steps.ts";
import { activeTurnMeta } from "#src/utils/chat/converters/history-active-turn.ts";
import { markAgentNewSession } from "#src/utils/storage/skill-install-mark.ts";
import { A, B, messagesOf, openChat, replyIn } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { onTurnEnd } from "../account-events/turns.ts";
import { chatFlows } from "../flows.ts";
import type { TurnObserver } from "../observers.ts";
import { useChatStore } from "../store.ts";
import { askingSessionOf, useTurnStateStore } from "../turn-state.ts";
import type { AgentWaitOptions } from "./options.ts";

const chat = () => useChatStore.getState();
const ask = (text: string, options: AgentWaitOptions = {}, agentId = "main") =>
  chat().sendToAgentAndWait(agentId, text, undefined, undefined, { preserveActiveConversation: true, ...options });

const tell = (type: ChatEvent["type"], turn_id: string, data: object) =>
  chatFlows.applyChatEvent({ type, turn_id, data: { session_id: A, ...data } }, { sessionId: A, by: "server" });

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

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

test("a yes to one question answers no later one", async () => {
  const ask = (question: string) => ({ ask: question, on: { else: [{ say: "Good" }] } });
  await openChat({ turns: [{ when: "trip", steps: [ask("By train?")] }] });
  await chat().sendToAgent("main", { text: "trip", conversationId: A });
  await until(() => replyIn()?.awaitingQuestionItemId);
  const { awaitingQuestionItemId: questionItemId = "" } = replyIn() ?? {};
  const yes = (item: string) =>
    chat().sendToAgent("main", { text: "Yes", conversationId: A, isAnswer: true, questionItemId: item });
  expect(await yes("an earlier one")).toEqual({ ok: false, error: "question-over" });
  expect(await yes(questionItemId)).toMatchObject({ ok: true });
  await until(() => replyIn()?.content.includes("Good"));
  expect(await yes(questionItemId)).toEqual({ ok: false, error: "question-over" });
});

test("what an agent is told doesn't go into its last conversation when that is gone from the device", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { client } = await openChat();
  chat().rememberAgentConversation("main", B);
  await client.deleteChatSession("main", B);
  await chat().loadChatSessionHistory("main", B, { preserveActiveConversation: true });
  const sent = await chat().sendToAgent("main", { text: "Hello" });
  await until(() => sent.ok && replyIn(sent.conversationId)?.content === "You said: Hello");
});

test("an agent that has learned something is told the next thing in a new conversation, and goes on there", async () => {
  await openChat();
  chat().rememberAgentConversation("main", B);
  markAgentNewSession("main");
  const sent: string[] = [];
  for (const text of ["One", "Two"]) {
    const { conversationId = "" } = { conversationId: undefined, ...(await chat().sendToAgent("main", { text })) };
    sent.push(conversationId);
    await until(() => replyIn(conversationId)?.content === `You said: ${text}`);
  }
  expect([A, B, ""]).not.toContain(sent[0]);
  expect(sent[1]).toBe(sent[0]);
});

/** Tells of a message what its observer hears. */
async function follow(text: string) {
  const heard: string[] = [];
  const turnObserver: TurnObserver = {
    onEvent: ({ type }) => void heard.push(type),
    onClosed: (reason) => void heard.push(reason),
  };
  await chat().sendToAgent("main", { text, conversationId: A, turnObserver });
  return heard;
}

test("who follows a message hears its answer, though another client's turn came before it", async () => {
  const { world, device } = await openChat();
  device.startTurn(A, [{ hold: "news" }]);
  await world.holds.held("news");
  const heard = await follow("Hello");
  await until(() => chat().messageQueue[A]);
  expect(heard).toEqual([]);
  world.holds.release("news");
  await until(() => heard.includes("completed"));
  expect([heard[0], heard.includes("text.delta")]).toEqual(["turn.start", true]);
});

test("what an agent is told while it asks something is the answer, and who follows it hears the rest", async () => {
  const steps: Step[] = [{ ask: "Soup or fish?", on: { Soup: [{ say: "Soup it is." }], else: [] } }];
  await openChat({ turns: [{ when: "Dinner", steps }] });
  await follow("Dinner");
  await until(() => replyIn(A)?.awaitingQuestionItemId);
  const heard = await follow("Soup");
  await until(() => heard.includes("completed"));
  expect([heard.includes("text.delta"), chat().messageQueue[A] ?? []]).toEqual([true, []]);
});

test("what was said to an agent before anyone could read its question waits for the next turn", async () => {
  await openChat({ turns: [{ when: "Dinner", steps: [{ ask: "Soup or fish?", on: { else: [] } }] }] });
  await follow("Dinner");
  await until(() => replyIn(A)?.awaitingQuestionItemId);
  await chat().sendToAgent("main", { text: "Call Ana", conversationId: A, isAnswer: false });
  expect(chat().messageQueue[A]).toHaveLength(1);
});

test("the answer to a question that was asked out of sight is one, too", async () => {
  const { client, device } = await openChat();
  device.startTurn(B, [{ ask: "Soup or fish?", on: { Soup: [{ say: "Soup it is." }], else: [] } }]);
  const asking = async () => activeTurnMeta((await client.getChatSessionHistory("main", B))["active_turn"]);
  await expect.poll(asking).toMatchObject({ awaitingInteraction: true });
  const turn = { session_id: B, turn_id: (await asking())!.turnId, agent_id: "main", phase: "clarify" };
  useTurnStateStore.getState().applyTurnSnapshot([turn]);
  const sent = await chat().sendToAgent("main", { text: "Soup", conversationId: askingSessionOf("main")! });
  await until(() => replyIn(B)?.content.includes("Soup it is."));
  expect([sent.ok && sent.conversationId, chat().messageQueue[B]]).toEqual([B, undefined]);
});

test("what is said to an agent that asks out of sight waits for a way to the device, like any other message", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  await openChat();
  const turn = { session_id: B, turn_id: "turn-asking", agent_id: "main", phase: "clarify" };
  useTurnStateStore.getState().applyTurnSnapshot([turn]);
  vi.spyOn(chatFlows, "chatClientFor").mockRejectedValueOnce(new Error("no socket"));
  expect(await chat().sendToAgent("main", { text: "Hello", conversationId: B })).toMatchObject({ ok: true });
  await until(() => replyIn(B)?.content === "You said: Hello");
});

test("who follows a message hears of the turn that its first copy had begun, and of one that never leaves", async () => {
  const { device } = await openChat();
  device.drop({ how: "half-open" });
  const [heard, behind] = [await follow("Hello"), await follow("and then?")];
  const { turnId = "" } = messagesOf()[0] ?? {};
  tell("chat.send.ack", turnId, { accepted: true, duplicate: true, orig_turn_id: "turn-first" });
  chat().cancelQueuedMessage(A, chat().messageQueue[A]?.[0] ?? "");
  tell("turn.end", "turn-first", { reason: "stop" });
  expect([heard, behind]).toEqual([["turn.end", "completed"], ["interrupted"]]);
});

test("who follows a message hears from the account that its turn is over, though another one seemed to run", async () => {
  const { device } = await openChat();
  device.drop({ how: "half-open" });
  const heard = await follow("Hello");
  const { turnId: turn_id = "" } = messagesOf()[0] ?? {};
  tell("turn.resume.ack", "", { ready: true, in_flight: true, turn_id: "turn-other" });
  onTurnEnd({ type: "turn.end", turn_id, data: { session_id: A, agent_id: "main", reason: "stop" } });
  expect(heard).toEqual(["completed"]);
});

test("who waits for a message behind one that got lost hears that both have failed", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { device } = await openChat();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  device.drop({ how: "half-open", refuse: 99 });
  const answers = Promise.all([ask("one"), ask("two")]);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await answers).toEqual([1, 2].map(() => ({ ok: false, error: "send-failed" })));
});

/** The page hears nothing until the device has stored this answer. */
async function missUntil(answer: string, { world, client }: Awaited<ReturnType<typeof openChat>>, hold: string) {
  const { applyChatEvent } = chatFlows;
  const line = vi.spyOn(chatFlows, "applyChatEvent").mockReturnValue();
  world.holds.release(hold);
  const stored = async () => (await client.getChatSessionHistory("main", A)).messages.at(-1)?.["content"];
  await expect.poll(stored).toBe(answer);
  line.mockImplementation(applyChatEvent);
}

test("an answer is told although the next turn ran when the page heard of the conversation again", async () => {
  const home = await openChat({ turns: [{ when: "tides", steps: [{ hold: "mid" }, { say: "At 14:10." }] }] });
  const answer = ask("tides");
  await home.world.holds.held("mid");
  await until(() => replyIn());
  await missUntil("At 14:10.", home, "mid");
  tell("turn.resume.ack", "", { ready: true, in_flight: true, turn_id: "turn-next" });
  expect(await answer).toEqual({ ok: true, summary: "At 14:10." });
});

test("the end of a turn is told to who follows it and to who waits for what went into it, also when it was missed", async () => {
  const steps: Step[] = [{ hold: "mid" }, { think: "I see." }, { hold: "end" }, { say: "At 14:10." }];
  const home = await openChat({ turns: [{ when: "tides", steps }] });
  const heard = await follow("tides");
  await home.world.holds.held("mid");
  await until(() => replyIn());
  const answer = ask("at the lake");
  await until(() => chat().messageQueue[A]);
  chat().steerQueuedMessage(A, chat().messageQueue[A]?.[0] ?? "");
  await until(() => messagesOf().some(({ steerAckedAt }) => steerAckedAt));
  home.world.holds.release("mid");
  await home.world.holds.held("end");
  await missUntil("At 14:10.", home, "end");
  tell("turn.resume.ack", "", { ready: true, in_flight: false });
  expect(await answer).toEqual({ ok: true, summary: "At 14:10." });
  expect(heard.at(-1)).toBe("completed");
});

test("nobody waits for an answer in a conversation that is deleted", async () => {
  const { world } = await openChat({ turns: [{ steps: [{ hold: "mid" }] }] });
  const answer = ask("Hello", { targetConversationId: B });
  await world.holds.held("mid");
  vi.spyOn(chatFlows, "applyChatEvent").mockReturnValue();
  await chat().deleteChatSession("main", B);
  expect(await answer).toEqual({ ok: false, error: "interrupted" });
});
