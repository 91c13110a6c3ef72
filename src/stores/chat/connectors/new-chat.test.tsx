import { expect, test } from "vitest";
import { isRecord } from "#shared/readers.ts";
import { openChat } from "#test/support/open-chat.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { chooseConnectors } from "./choice.ts";
import { owedChoice } from "./owed-choices.ts";

const SETTINGS = /sessions\/(.*)\/settings$/;
const off = (provider: string) => ({ provider, enabled: false });
const on = (provider: string) => ({ provider, enabled: true });
const target = (target_id: string, enabled: boolean) => ({ target_kind: "app", target_id, enabled });

/** A new chat with mail and calendar switched off before its first message, while the cloud can't be asked. */
async function beginChat(options: Parameters<typeof openChat>[0] = {}, prepare = (_home: Home) => {}) {
  const home = await openChat(options);
  prepare(home);
  useChatStore.getState().setActiveConversation(null);
  await chooseConnectors("main", null, [on("notion"), off("mail"), off("calendar")]);
  const sent = await useChatStore.getState().sendMessage("Hello", "main");
  await expect.poll(() => home.sent("content")).toEqual(["Hello"]);
  const [context] = home.sent("connector_context");
  return { ...home, convId: sent?.convId ?? "", context };
}
type Home = Awaited<ReturnType<typeof openChat>>;

const overridesOf = (context: unknown) => isRecord(context) && context["overrides"];
const chosen = [
  { provider: "notion", ...target("notion", true) },
  { provider: "mail", ...target("mail", false) },
  { provider: "calendar", ...target("calendar", false) },
];

test("what was switched off before the first message is off on the device and in the message", async () => {
  const { context, convId, client } = await beginChat();
  const { connector_preferences: kept } = await client.getConversationSettings("main", convId);
  expect(kept).toEqual({
    mode: "selected",
    targets: [target("calendar", false), target("mail", false), target("notion", true)],
  });
  expect(overridesOf(context)).toEqual(expect.arrayContaining(chosen));
  expect(owedChoice("provisional:main")).toBeUndefined();
});

test("a device that refuses the choice gets the message, and with it what is off; then the choice once it takes it", async () => {
  const { context, convId, client, device, sent } = await beginChat({}, ({ device }) => {
    for (let time = 0; time < 2; time++) device.fail("GET /api/v1/connectors/chat-capabilities", { status: 500 });
  });
  expect(overridesOf(context)).toEqual(chosen);
  expect(device.sn).toBeTruthy();
  await expect.poll(() => useChatStore.getState().turnIdBySession.has(convId)).toBe(false);
  await useChatStore.getState().sendMessage("Still there?", "main");
  await expect.poll(() => sent("content")).toHaveLength(2);
  const { connector_preferences: kept } = await client.getConversationSettings("main", convId);
  expect(kept.targets).toContainEqual(target("mail", false));
  expect(owedChoice(convId)).toBeUndefined();
});

test("an older device keeps the switches of a chat", async () => {
  const { context, convId, client } = await beginChat({ device: { switchesOnly: true } });
  expect(overridesOf(context)).toEqual(chosen);
  expect(await client.getChatSessionConnectorOverrides("main", convId)).toContainEqual(off("mail"));
});

test("changes before the first message go into the session that was made ahead", async () => {
  const { asked, convId } = await (async () => {
    const home = await openChat();
    useChatStore.getState().setActiveConversation(null);
    chatFlows.prefetchNewSession("main", { hasExistingSession: true });
    for (let time = 0; time < 10; time++) await chooseConnectors("main", null, [on("notion"), off(`mail-${time}`)]);
    const sent = await useChatStore.getState().sendMessage("Hello", "main");
    await expect.poll(() => home.sent("content")).toEqual(["Hello"]);
    return { ...home, convId: sent?.convId ?? "" };
  })();
  expect(asked().filter((request) => request === "POST /api/v1/chat/agents/main/sessions")).toHaveLength(1);
  const written = asked().flatMap((request) => SETTINGS.exec(request)?.[1] ?? []);
  expect(new Set(written)).toEqual(new Set([encodeURIComponent(convId)]));
});

test("what is switched off while the chat is being made is off in it, too", async () => {
  const { client, device, sent, world } = await openChat();
  useChatStore.getState().setActiveConversation(null);
  await chooseConnectors("main", null, [on("notion"), off("mail")]);
  device.fail("GET /api/v1/connectors/chat-capabilities", { hold: "made" });
  const message = useChatStore.getState().sendMessage("Hello", "main");
  await world.holds.held("made");
  await chooseConnectors("main", null, [off("notion"), off("mail")]);
  world.holds.release("made");
  const { convId = "" } = (await message) ?? {};
  await expect.poll(() => sent("content")).toEqual(["Hello"]);
  const closed = [target("mail", false), target("notion", false)];
  const { connector_preferences: kept } = await client.getConversationSettings("main", convId);
  expect(kept.targets).toEqual(closed);
  expect(overridesOf(sent("connector_context")[0])).toEqual(
    expect.arrayContaining(closed.map((one) => expect.objectContaining(one))),
  );
});

test("what is switched on again while the chat is being made is on in it, also without an answer of the cloud", async () => {
  const { client, device, sent, world } = await openChat();
  useChatStore.getState().setActiveConversation(null);
  await chooseConnectors("main", null, [off("mail")]);
  device.fail("GET /api/v1/connectors/chat-capabilities", { hold: "made" });
  const message = useChatStore.getState().sendMessage("Hello", "main");
  await world.holds.held("made");
  await chooseConnectors("main", null, [on("mail")]);
  world.holds.release("made");
  const { convId = "" } = (await message) ?? {};
  await expect.poll(() => sent("content")).toEqual(["Hello"]);
  const { connector_preferences: kept } = await client.getConversationSettings("main", convId);
  expect(kept).toEqual({ mode: "inherit", targets: [] });
  expect([owedChoice(convId), owedChoice("provisional:main")]).toEqual([undefined, undefined]);
});
