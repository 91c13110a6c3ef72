import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { isRecord } from "#shared/readers.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { A, B, messagesOf, openChat } from "#test/support/open-chat.ts";
import { randomFrom } from "#test/support/random.ts";
import { startEventsConnection } from "./account-events/index.ts";
import { startStreamLivenessSupervisor } from "./liveness.ts";
import { useChatStore } from "./store.ts";

const STEPS = 25;
/** A few for every day. After a change to queues, proofs or sockets a hundred are worth their minutes. */
const SEEDS = 5;

const chat = () => useChatStore.getState();
const slow: Step[] = [{ think: "Hm." }, { hold: "slow" }, { think: "I see." }, { say: "Done." }];
const isOpen = (convId: string) =>
  chat().turnIdBySession.has(convId) ||
  messagesOf(convId).some(({ userStatus }) => ["queued", "sending", "failed"].includes(userStatus ?? ""));

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each(Array.from({ length: SEEDS }, (_, seed) => seed))(
  "whatever the user, other clients and the network do, each message runs once (%i)",
  async (seed) => {
    const random = randomFrom(seed);
    const { device, world, client } = await openChat({ turns: [{ when: "slow", steps: slow, repeat: true }] });
    if (random(4) > 0) onTestFinished(startEventsConnection());
    onTestFinished(startStreamLivenessSupervisor());
    vi.useFakeTimers({ shouldAdvanceTime: true });
    const sent: string[] = [];
    const withdrawn = new Set<string>();
    /** The device may have had time to answer them. */
    const stopped = new Set<string>();
    const settle = async (turns: number) => {
      for (let turn = 0; turn < turns; turn++) await new Promise((resolve) => void setImmediate(resolve));
    };
    /** What leaves the conversation through the user is theirs again. */
    const takeBack = async (texts: Set<string>, convId: string, act: () => unknown) => {
      const before = messagesOf(convId);
      await act();
      const left = new Set(messagesOf(convId).map(({ id }) => id));
      for (const { id, content } of before) if (!left.has(id)) texts.add(content);
    };

    for (let step = 0; step < STEPS; step++) {
      const convId = [A, B][random(2)] ?? A;
      const waiting = messagesOf(convId).filter(({ userStatus }) => userStatus === "queued");
      const one = waiting[random(waiting.length || 1)];
      const acts: (() => unknown)[] = [
        ...Array.from({ length: 4 }, () => () => {
          const text = `${random(2) ? "slow" : "quick"} ${step}`;
          sent.push(text);
          const aside = { targetConversationId: convId, preserveActiveConversation: true, quotes: null };
          void chat().sendMessage(text, "main", [], aside);
        }),
        () => world.holds.release("slow"),
        () => world.holds.release("slow"),
        () => chat().setActiveConversation(convId),
        () => one && chat().steerQueuedMessage(convId, one.id),
        () => one && takeBack(withdrawn, convId, () => chat().cancelQueuedMessage(convId, one.id)),
        () => takeBack(stopped, convId, () => chat().cancelCurrentTurn(convId)),
        () => device.startTurn(convId, [{ hold: "slow" }, { say: "News" }]),
        () =>
          device.drop({
            how: random(3) ? "cut" : "half-open",
            socket: random(2) ? "chat" : "all",
            refuse: random(3),
          }),
      ];
      await acts[random(acts.length)]?.();
      await settle(random(4));
      if (random(6) === 0) await vi.advanceTimersByTimeAsync(random(8) * 1000);
    }

    for (let second = 0; second < 200 && [A, B].some(isOpen); second++) {
      world.holds.release("slow");
      await vi.advanceTimersByTimeAsync(1000);
      await settle(5);
      // The user looks into both conversations, and sends again what has failed.
      if (second % 10 !== 9) continue;
      const convId = second % 20 === 9 ? A : B;
      chat().setActiveConversation(convId);
      const failed = messagesOf(convId).filter(({ userStatus }) => userStatus === "failed");
      for (const { id } of failed) await chat().retryMessage(id, "main");
    }
    const ran: string[] = [];
    for (const convId of [A, B]) {
      const { messages } = await client.getChatSessionHistory("main", convId, { limit: 200 });
      for (const { role, content, kind, status, steer } of messages) {
        if (role === "user") ran.push(String(content));
        if (kind === "steer" && status !== "superseded" && isRecord(steer)) ran.push(String(steer["text"]));
      }
    }
    const kept = sent.filter((text) => !withdrawn.has(text) && !stopped.has(text)).toSorted();
    const shown = [A, B].flatMap((convId) => messagesOf(convId).filter(({ role }) => role === "user"));
    const settled = (texts: string[]) => texts.filter((text) => !stopped.has(text)).toSorted();
    expect([A, B].filter(isOpen)).toEqual([]);
    expect(settled(ran)).toEqual(kept);
    expect(settled(shown.map(({ content }) => content))).toEqual(kept);
    expect(ran.length).toBe(new Set(ran).size);
  },
);
