import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { isRecord } from "#shared/readers.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { A, B, keepUnsent, messagesOf, openChat } from "#test/support/open-chat.ts";
import { randomFrom } from "#test/support/random.ts";
import { slowLines } from "#test/support/slow-lines.ts";
import { startEventsConnection } from "./account-events/index.ts";
import { getDraft } from "./drafts/index.ts";
import { chatFlows } from "./flows.ts";
import { startStreamLivenessSupervisor } from "./sockets/liveness.ts";
import { queuesLeftBehind } from "./queue/left-behind.ts";
import { useChatStore } from "./store.ts";
import { rowsOf } from "#src/utils/chat/timeline/host-rows.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

const STEPS = 25;
/** A few for every day. After a change to queues, proofs or sockets a hundred are worth their minutes. */
const SEEDS = 5;

const chat = () => useChatStore.getState();
const slow: Step[] = [{ think: "Hm." }, { hold: "slow" }, { think: "I see." }, { say: "Done." }];
const isOpen = (convId: string) =>
  chat().turnIdBySession.has(convId) ||
  chat().messageQueue[convId] !== undefined ||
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
    // Only then can one socket tell of something before another one does.
    if (seed % 2 === 1) slowLines(randomFrom(seed + 1000));
    const { device, world, client } = await openChat({ turns: [{ when: "slow", steps: slow, repeat: true }] });
    if (random(4) > 0) onTestFinished(startEventsConnection());
    onTestFinished(startStreamLivenessSupervisor());
    const loadAnew = keepUnsent();
    vi.useFakeTimers({ shouldAdvanceTime: true });
    let stop = chatFlows.startKeepingUnsent();
    onTestFinished(() => stop());
    const open = async (convId: string) => {
      chat().setActiveConversation(convId);
      await chat().loadChatSessionHistory("main", convId);
    };
    /** The window is loaded anew and shows that conversation. */
    const reload = async (convId: string) => {
      window.dispatchEvent(new Event("pagehide"));
      stop();
      chat().scrub();
      stop = chatFlows.startKeepingUnsent();
      await open(convId);
    };
    const sent: string[] = [];
    const withdrawn = new Set<string>();
    const settle = async (turns: number) => {
      for (let turn = 0; turn < turns; turn++) await new Promise((resolve) => void setImmediate(resolve));
    };
    const withdraw = (convId: string, { id, content }: Message) => {
      // Until the history has come, nobody knows which of these have left.
      if (queuesLeftBehind.has(convId)) return;
      chat().cancelQueuedMessage(convId, id);
      if (!messagesOf(convId).some((message) => message.id === id)) withdrawn.add(content);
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
        () => reload(convId),
        () => chat().setActiveConversation(convId),
        () => {
          loadAnew();
          chat().setActiveConversation(convId);
        },
        () => one && chat().steerQueuedMessage(convId, one.id),
        () => one && withdraw(convId, one),
        () => chat().cancelCurrentTurn(convId),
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

    for (const convId of [A, B]) await open(convId);
    for (let second = 0; second < 200 && [A, B].some(isOpen); second++) {
      world.holds.release("slow");
      await vi.advanceTimersByTimeAsync(1000);
      await settle(5);
      // The user looks into both conversations, and sends again what has failed.
      if (second % 10 !== 9) continue;
      const convId = second % 20 === 9 ? A : B;
      await open(convId);
      const failed = messagesOf(convId).filter(({ userStatus }) => userStatus === "failed");
      for (const { id } of failed) await chat().retryMessage(id, "main");
    }
    // A page that was loaded anew has only what it has shown.
    for (const convId of [A, B])
      await chat().loadChatSessionHistory("main", convId, { preserveActiveConversation: true });
    const ran: string[] = [];
    for (const convId of [A, B]) {
      const { messages } = await client.getChatSessionHistory("main", convId, { limit: 200 });
      for (const { role, content, kind, status, steer } of messages) {
        if (role === "user") ran.push(String(content));
        if (kind === "steer" && status !== "superseded" && isRecord(steer)) ran.push(String(steer["text"]));
      }
    }
    // What was stopped before its answer is the user's again, and nowhere else.
    const stopped = new Set([A, B].flatMap((convId) => getDraft(convId).split("\n")));
    const kept = sent.filter((text) => !withdrawn.has(text) && !stopped.has(text)).toSorted();
    const messages = [A, B].flatMap((convId) => messagesOf(convId));
    const written = messages.flatMap(({ role, content }) => (role === "user" ? [content] : []));
    // After a reload, a word in between stands in the turn only.
    const steered = messages.flatMap((message) =>
      rowsOf(message).flatMap((row) => (row.kind === "steer" ? [row] : [])),
    );
    const inTurns = steered.flatMap(({ text, phase }) =>
      phase === "applied" && !written.includes(text) ? [text] : [],
    );
    expect([A, B].filter(isOpen)).toEqual([]);
    expect(ran.filter((text) => !stopped.has(text)).toSorted()).toEqual(kept);
    expect([...written, ...inTurns].toSorted()).toEqual(kept);
    expect(ran.length).toBe(new Set(ran).size);
  },
);
