import { expect, onTestFinished, test } from "vitest";
import type { Scenario } from "#sim/device/scenario/steps.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { chatFlows } from "./flows.ts";
import { useChatStore } from "./store.ts";
import type { Message } from "./timeline/records.ts";

const [A, B] = ["morvane:u1:main:a", "morvane:u1:main:b"] as const;
const chat = () => useChatStore.getState();
const messages = (convId: string = A): Message[] => chat().messagesByConv[convId] ?? [];
const reply = (convId?: string) => messages(convId).findLast(({ role }) => role === "agent");

/** What the user reads of a reply, in the order in which it stands there. */
function readable(message = reply()): string {
  const texts = (message?.activities ?? []).flatMap((row) =>
    row.kind === "text" && row.visible !== false ? [row.text] : [],
  );
  return texts.join("") || message?.streamingContent || message?.content || "";
}

/** A page on which conversation A is open. */
async function open(scenario: Partial<Scenario>) {
  const home = await chatForTest({ sessions: [A, B].map((id) => ({ agent: "main", id })), ...scenario });
  useWorkspaceStore.setState({ currentAgentId: "main" });
  onTestFinished(() => useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true));
  await chat().loadChatSessionHistory("main", A);
  chat().setActiveConversation(A);
  onTestFinished(chatFlows.startChatConnection());
  await until(() => chatFlows.getChatClient().isConnected());
  const frames = (type: string) => home.world.journal.entries.filter(({ frame }) => frame?.type === type);
  return { ...home, frames };
}

/** Notes what the reply reads like after each change. */
function watchText(convId: string = A): string[] {
  const seen: string[] = [];
  onTestFinished(
    useChatStore.subscribe(() => {
      const text = readable(reply(convId));
      if (text !== (seen.at(-1) ?? "")) seen.push(text);
    }),
  );
  return seen;
}

const grows = (texts: string[]) => texts.every((text, at) => text.startsWith(texts[at - 1] ?? ""));
const TIDES = "High tide is at 14:10 and low tide at 20:25. ";
const SPRING = "The next spring tide is on Sunday.";

test("one message is sent once, and its answer streams in as the device tells it", async () => {
  const { frames, world } = await open({
    turns: [
      { steps: [{ think: "Hm." }, { say: TIDES, holdAfter: 3, hold: "mid" }, { tool: "look" }, { say: SPRING }] },
    ],
  });
  const seen = watchText();
  const sent = await chat().sendMessage("When is high tide?", "main");
  await world.holds.held("mid");
  await until(() => seen.length > 0);
  expect([chat().isTyping, messages().map(({ userStatus }) => userStatus)]).toEqual([true, ["read", undefined]]);
  world.holds.release("mid");
  await until(() => reply()?.agentStatus === "done");
  expect([readable(), reply()?.content]).toEqual([TIDES + SPRING, SPRING]);
  expect(grows(seen)).toBe(true);
  expect([frames("chat.send").length, chat().isTyping, chat().turnIdBySession.size, chat().streamingByMsgId]).toEqual([
    1,
    false,
    0,
    {},
  ]);
  expect(messages()[0]).toMatchObject({ id: sent?.userMsgId, content: "When is high tide?", userStatus: "read" });
});

const mid = { say: TIDES, holdAfter: 3, hold: "mid" };

test.each<[how: string, drop: { how: "cut" | "close" }, endsAway: boolean]>([
  ["is cut in a sentence", { how: "cut" }, false],
  ["closes while the device goes on to the end", { how: "close" }, true],
])("an answer whose socket %s is whole all the same", async (_how, drop, endsAway) => {
  const { frames, world, device, client } = await open({
    turns: [{ steps: [mid, { tool: "look" }, { say: SPRING }] }],
  });
  const seen = watchText();
  await chat().sendMessage("When is high tide?", "main");
  await until(() => readable().length > 5);
  if (endsAway) {
    device.drop({ ...drop, refuse: 1 });
    world.holds.release("mid");
  } else {
    const before = frames("chat.resume").length;
    device.drop(drop);
    await until(() => frames("chat.resume").length > before);
    world.holds.release("mid");
  }
  await until(() => reply()?.agentStatus === "done");
  expect([readable(), grows(seen), chat().turnIdBySession.size]).toEqual([TIDES + SPRING, true, 0]);
  const { messages: rows } = await client.getChatSessionHistory("main", A);
  expect([frames("chat.send").length, rows.filter(({ role }) => role === "user").length]).toEqual([1, 1]);
});

test("a page that is loaded anew in the middle of an answer shows all of it once", async () => {
  const { world } = await open({ turns: [{ steps: [mid, { say: SPRING }] }] });
  await chat().sendMessage("When is high tide?", "main");
  await until(() => readable().length > 5);
  chat().scrub();
  const seen = watchText();
  chat().setActiveConversation(A);
  await chat().loadChatSessionHistory("main", A);
  await until(() => readable().length > 5);
  world.holds.release("mid");
  await until(() => reply()?.agentStatus === "done");
  expect([readable(), grows(seen), messages().length]).toEqual([TIDES + SPRING, true, 2]);
});

test("who looks at two conversations in turn has one socket, and both answers are whole", async () => {
  const { world, frames, device } = await open({ turns: [{ when: "tides", steps: [mid, { say: SPRING }] }] });
  await chat().sendMessage("Tides?", "main");
  await until(() => readable().length > 5);
  chat().setActiveConversation(B);
  chat().setActiveConversation(A);
  chat().setActiveConversation(B);
  await until(() => chatFlows.getChatConnectionBinding().sessionId === B && chatFlows.getChatClient().isConnected());
  await chat().sendMessage("Hello", "main");
  await until(() => readable(reply(B)) === "You said: Hello");
  world.holds.release("mid");
  await until(() => device.port);
  chat().setActiveConversation(A);
  await until(() => reply()?.agentStatus === "done");
  expect([readable(), frames("chat.send").length]).toEqual([TIDES + SPRING, 2]);
});
