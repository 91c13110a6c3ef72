import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Listeners } from "#shared/listeners.ts";
import type { ChatHistoryPage } from "../local-server/domains/chat.ts";
import { type ChatAccess, type OpenConversation, revealAgentSession } from "./index.ts";
import { startAgentSessionNavigation } from "./navigation.ts";

const target = { agentId: "main", conversationId: "c", turnId: "t" };
const agentMessage = (id: string) => ({ id, role: "agent", turnId: "t" });
const row = (id: number, turn_id = "other", role = "assistant") => ({ id, turn_id, role });

/** A chat with one conversation. The test changes its facts while the reveal runs. */
function chatWorld(pages: Partial<ChatHistoryPage>[] = []) {
  const facts = {
    resource: "account 1",
    listed: true,
    unavailable: undefined as { unavailable: true } | undefined,
    shown: "",
    messages: [] as ReturnType<typeof agentMessage>[],
    read: false,
  };
  const asked: unknown[] = [];
  const listeners = new Listeners();
  const client = {
    getChatSessionHistory: async (_agent: string, _session: string, { before }: { before?: number }) => {
      asked.push(before ?? "newest");
      return pages.shift() ?? { messages: [], has_more: false };
    },
  };
  const chat: ChatAccess = {
    resourceKey: () => facts.resource,
    client: () => client as never,
    captureSource: () => () => true,
    overrideRevision: () => 0,
    unavailability: () => facts.unavailable,
    clearUnavailability: () => (facts.unavailable = undefined),
    isListed: () => facts.listed,
    confirmSession: async () => void asked.push("confirm"),
    show: (_, id) => (facts.shown = id),
    isShown: (_, id) => facts.shown === id,
    messages: () => facts.messages,
    subscribe: listeners.add,
    markRead: () => (facts.read = true),
  };
  const navigate: OpenConversation = async ({ anchorMessageId, replace }) =>
    void asked.push(["open", anchorMessageId, replace]);
  const load = (message: ReturnType<typeof agentMessage>) => {
    facts.messages = [message];
    draw(message.id);
    listeners.tell();
  };
  return { facts, asked, chat, navigate, load, listeners };
}

function draw(id: string, top = 300): void {
  const element = document.createElement("p");
  element.id = `chat-message-${id}`;
  element.getBoundingClientRect = () => new DOMRect(10, top, 200, 40);
  document.body.append(element);
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
  globalThis.desktop = undefined;
});

/** Lets the reveal run until it ends; the answer is its error, or "shown". */
async function end(reveal: Promise<void>): Promise<string> {
  const outcome = reveal.then(
    () => "shown",
    (error: Error) => error.message,
  );
  await vi.advanceTimersByTimeAsync(10_000);
  return outcome;
}

test("a turn of the history that is loaded needs no reading", async () => {
  const { chat, navigate, load, asked, facts } = chatWorld();
  load(agentMessage("hist-12"));
  expect([await end(revealAgentSession(chat, target, navigate)), asked, facts.read]).toEqual([
    "shown",
    [
      ["open", undefined, undefined],
      ["open", 12, true],
    ],
    true,
  ]);
});

test("a turn deep in the history is looked up, and waited for", async () => {
  const { chat, navigate, load, asked, listeners } = chatWorld([
    { messages: [row(90), row(80)], has_more: true, oldest_id: 80 },
    { messages: [row(79, "t", "user"), row(78, "t")], has_more: true, oldest_id: 70 },
  ]);
  const reveal = revealAgentSession(chat, target, navigate);
  await vi.advanceTimersByTimeAsync(100);
  load(agentMessage("hist-78"));
  expect([await end(reveal), asked, listeners.size]).toEqual([
    "shown",
    [["open", undefined, undefined], "newest", 80, ["open", 78, true]],
    0,
  ]);
});

test("what the page doesn't know is confirmed before anything is selected", async () => {
  const { chat, navigate, load, asked, facts } = chatWorld();
  facts.listed = false;
  facts.unavailable = { unavailable: true };
  load(agentMessage("m"));
  expect([await end(revealAgentSession(chat, target, navigate)), asked[0], facts.unavailable]).toEqual([
    "shown",
    "confirm",
    undefined,
  ]);
});

test.each([
  ["is taken back", undefined, "shown"],
  ["is replaced by a newer one", { unavailable: true as const }, "Agent session context changed"],
])("the mark of a conversation that was gone %s while the device is asked", async (_, later, outcome) => {
  const { chat, navigate, load, facts } = chatWorld();
  facts.unavailable = { unavailable: true };
  chat.confirmSession = async () => void (facts.unavailable = later);
  load(agentMessage("m"));
  expect(await end(revealAgentSession(chat, target, navigate))).toBe(outcome);
});

type World = ReturnType<typeof chatWorld>;

test.each<[string, (world: World) => void, string]>([
  ["another account", ({ facts }) => (facts.resource = "account 2"), "Agent session context changed"],
  [
    "the conversation is gone",
    ({ facts }) => (facts.unavailable = { unavailable: true }),
    "Agent session context changed",
  ],
  [
    "the user went elsewhere",
    ({ facts }) => (facts.shown = "d"),
    "Agent session navigation left the requested conversation",
  ],
  ["its message never loads", () => {}, "Agent session target turn was not loaded"],
  [
    "it isn't drawn",
    ({ facts }) => facts.messages.push(agentMessage("m")),
    "Agent session target message is not visible",
  ],
  [
    "it stays out of view",
    ({ facts }) => {
      facts.messages.push(agentMessage("m"));
      draw("m", -500);
    },
    "Agent session target message did not enter the visible area",
  ],
])("during the reveal: %s", async (_, change, message) => {
  const world = chatWorld();
  const { getChatSessionHistory } = world.chat.client()!;
  Object.assign(world.chat.client()!, {
    getChatSessionHistory: (...asked: Parameters<typeof getChatSessionHistory>) => {
      change(world);
      return getChatSessionHistory(...asked);
    },
  });
  expect([await end(revealAgentSession(world.chat, target, world.navigate)), world.facts.read]).toEqual([
    message,
    false,
  ]);
});

test.each([
  ["today's host", "agentNavigation"],
  ["a host of before", "agentWorkbench"],
])("%s: a wish that was meant for another account is dropped", async (_, group) => {
  let tell: (value: typeof target) => void = () => {};
  const onNavigate = (listener: typeof tell) => {
    tell = listener;
    return () => {};
  };
  const setEnabled = vi.fn(async () => false);
  globalThis.desktop = { [group]: { onNavigate }, agentWorkbench: { onNavigate, setEnabled } } as never;
  let account = 1;
  const shown: string[] = [];
  const stop = startAgentSessionNavigation(
    () => String(account),
    async ({ turnId }) => void shown.push(turnId),
  );
  tell(target);
  await vi.advanceTimersByTimeAsync(0);
  tell({ ...target, turnId: "late" });
  account = 2;
  await vi.advanceTimersByTimeAsync(0);
  tell({ ...target, turnId: "stopped" });
  stop();
  await vi.advanceTimersByTimeAsync(0);
  expect([shown, setEnabled.mock.calls]).toEqual([["t"], [[false]]]);
});
