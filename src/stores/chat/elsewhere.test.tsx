import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { getEventsClient } from "#src/services/chat/events-client.ts";
import { A, B, messagesOf, openChat } from "#test/support/open-chat.ts";
import { randomFrom } from "#test/support/random.ts";
import { slowLines } from "#test/support/slow-lines.ts";
import { until } from "#test/support/until.ts";
import { shown, timeless } from "#test/timeline/shown.ts";
import { startEventsConnection } from "./account-events/index.ts";
import { startStreamLivenessSupervisor } from "./sockets/liveness.ts";
import { useChatStore } from "./store.ts";

/** `npm run mixes -- elsewhere` plays many more, or one alone. */
const seeds = process.env["ELSEWHERE_MIX"]?.split(",").map(Number) ?? [1, 2, 3, 4, 5, 6];
const STEPS = 16;

const chat = () => useChatStore.getState();
const isOpen = () =>
  chat().turnIdBySession.has(A) ||
  chat().messageQueue[A] !== undefined ||
  messagesOf().some(({ userStatus }) => ["queued", "sending", "failed"].includes(userStatus ?? ""));
const held: Step = { say: "High tide is at 14:10 and low tide at 20:25. ", holdAfter: 3, hold: "mid" };
/** Ways in which a turn can end, by a word of its question. */
const ENDINGS: Record<string, Step[]> = {
  answered: [{ think: "Hm." }, held, { tool: "look" }, { say: "The next spring tide is on Sunday.", omit: true }],
  short: [held],
  failed: [held, { fail: { code: "provider_timeout", message: "timed out", recoverable: true } }],
  broken: [{ tool: "look" }, held, { end: "interrupt" }],
  delivered: [held, { make: [{ path: "/data/tides.txt", size: 12 }] }, { say: "It lies in your files." }],
};

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each(seeds)(
  "whoever comes back to a chat reads what a new page would show, also of another computer, seed %i",
  async (seed) => {
    const random = randomFrom(seed);
    const pick = <T,>(from: readonly T[]): T => from[random(from.length)] as T;
    if (seed % 2 === 1) slowLines(randomFrom(seed + 1000));
    const home = await openChat({
      device: { plainText: random(4) === 0, storesWhileRunning: random(3) > 0 },
      turns: Object.entries(ENDINGS).map(([when, steps]) => ({ when, steps, repeat: true })),
    });
    const { device, world } = home;
    /** Sits before the chat all the time, and never has it loaded anew. */
    const stays = seed % 3 === 0;
    if (stays || random(4) > 0) {
      onTestFinished(startEventsConnection());
      await until(() => getEventsClient().isConnected());
    }
    onTestFinished(startStreamLivenessSupervisor());
    const other = await home.openElsewhere("chat", { session_id: A });
    /** What the other computer has still to send. The device takes it between two turns. */
    const waiting: string[] = [];
    const sendElsewhere = async () => {
      const isTaken = ({ type, data }: ChatEvent) => type === "chat.send.ack" && data["client_msg_id"] === waiting[0];
      if (other.frames.some(isTaken)) waiting.shift();
      const [id] = waiting;
      const turn_id = `turn-${crypto.randomUUID()}`;
      if (id !== undefined) await other.send("chat.send", { turn_id, content: id, client_msg_id: id });
    };
    vi.useFakeTimers({ shouldAdvanceTime: true });
    const settle = async (turns: number) => {
      for (let turn = 0; turn < turns; turn++) await new Promise((resolve) => void setImmediate(resolve));
    };
    const look = async (convId: string) => {
      chat().setActiveConversation(convId);
      await chat().loadChatSessionHistory("main", convId);
    };
    const words = (where: string, step: number) => `${pick(Object.keys(ENDINGS))} ${where} ${step}`;
    const aside = { targetConversationId: A, preserveActiveConversation: true, quotes: null };

    for (let step = 0; step < STEPS; step++) {
      const acts: (() => unknown)[] = [
        () => void chat().sendMessage(words("here", step), "main", [], aside),
        () => void chat().sendMessage(words("here", step), "main", [], aside),
        () => void waiting.push(words("elsewhere", step)),
        () => world.holds.release("mid"),
        () => world.holds.release("mid"),
        () => stays || look(B),
        () => stays || look(A),
        () => vi.advanceTimersByTimeAsync(random(60) * 1000),
        () => stays || device.drop({ how: "cut", socket: pick(["chat", "all"]) }),
      ];
      await pick(acts)();
      if (random(2)) void sendElsewhere();
      await settle(random(10));
    }

    if (!stays) await look(A);
    // The other computer's socket may have been cut.
    const isUnfinished = () => isOpen() || (stays && waiting.length > 0);
    for (let second = 0; second < 200 && isUnfinished(); second++) {
      world.holds.release("mid");
      void sendElsewhere();
      await vi.advanceTimersByTimeAsync(1000);
      await settle(5);
      for (const { id, userStatus } of messagesOf()) if (userStatus === "failed") await chat().retryMessage(id, "main");
    }
    // What another computer has asked last may still be on its way, and be answered.
    for (let second = 0; second < 5 || (second < 60 && isOpen()); second++) {
      world.holds.release("mid");
      await vi.advanceTimersByTimeAsync(1000);
      await settle(5);
    }
    const drawn = timeless(shown(messagesOf()));
    expect([isOpen(), chat().streamingByMsgId]).toEqual([false, {}]);
    chat().scrub();
    await look(A);
    expect(drawn).toEqual(timeless(shown(messagesOf())));
  },
);
