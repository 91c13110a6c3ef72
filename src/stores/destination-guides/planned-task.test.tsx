import { expect, onTestFinished, test } from "vitest";
import { tokenStorage, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { chatForTest } from "#test/support/chat-for-test.ts";
import { until } from "#test/support/until.ts";
import { respondCronAction } from "../chat/cron/card.ts";
import { readSeen, reconcileScheduledShortcutIntent, useShortcutDestinationGuideStore as guides } from "./index.ts";
import { armScheduledShortcutIntent, expectPlannedTask, readScheduledShortcutIntent } from "./planned-task.ts";

const CHAT = "morvane:u1:main:s1";
const OTHER = "morvane:u1:main:s2";
const shown = () => guides.getState().activeGuide?.destination ?? null;
const noRail = () => guides.setState(guides.getInitialState(), true);
const rail = (deviceSn: string) => {
  noRail();
  guides.getState().setGuideDeviceSn(deviceSn);
  guides.getState().setGuideHostAvailable(true);
};

async function open() {
  const { device } = await chatForTest({
    sessions: [CHAT, OTHER].map((id) => ({ agent: "main", id, title: "Plan", turns: [] })),
  });
  onTestFinished(noRail);
  const plan = (chat: string) =>
    device.schedules.create("main", {
      name: "Letters",
      schedule: "0 8 * * 1",
      prompt: "Sum up the letters.",
      origin: { platform: "mor_agent", chat_id: chat, chat_name: "" },
    });
  return { sn: device.sn, plan };
}

test("the rail points once to a task that the agent has planned by itself, also after a restart, on that device only", async () => {
  const { sn, plan } = await open();
  plan(CHAT);
  rail(sn);
  (await expectPlannedTask("main"))(CHAT);
  await reconcileScheduledShortcutIntent(CHAT);
  plan(OTHER);
  await reconcileScheduledShortcutIntent();
  expect(shown()).toBeNull();

  plan(CHAT);
  await until(async () => {
    await reconcileScheduledShortcutIntent(CHAT);
    return shown() === "schedules";
  });
  rail("another device");
  await Promise.resolve();
  expect(shown()).toBeNull();
  rail(sn);
  await until(() => shown() === "schedules");

  guides.getState().dismissGuide("schedules");
  expect([shown(), readSeen(), readScheduledShortcutIntent()]).toEqual([
    null,
    { meetings: false, schedules: true },
    undefined,
  ]);
  (await expectPlannedTask("main"))(CHAT);
  expect(readScheduledShortcutIntent()).toBeUndefined();
});

const card = { mode: "create", name: "Letters", schedule: "0 8 * * 1", prompt: "Sum up.", deliver: { kind: "local" } };

test("a task that a card has proposed is pointed to as soon as it is made; a cancelled one never", async () => {
  const { sn } = await open();
  rail(sn);
  expect(armScheduledShortcutIntent(CHAT, "main", sn, null)).toBe(true);
  expect(armScheduledShortcutIntent(OTHER, "main", sn, null)).toBe(false);
  await respondCronAction(OTHER, "m", card, "cancel");
  expect(readScheduledShortcutIntent()?.sessionId).toBe(CHAT);
  await respondCronAction(CHAT, "m", card, "cancel");
  expect(readScheduledShortcutIntent()).toBeUndefined();
  armScheduledShortcutIntent(CHAT, "main", sn, null);
  await respondCronAction(OTHER, "m", card, "confirm");
  expect(shown()).toBeNull();
  await respondCronAction(CHAT, "m", card, "confirm");
  expect(shown()).toBe("schedules");
});

test("a guide to the meetings needs their device's rail, and waits for no other guide", async () => {
  const { sn } = await open();
  const request = (deviceSn: string) => guides.getState().requestGuide({ destination: "meetings", deviceSn });
  expect(request(sn)).toBe(false);
  rail(sn);
  expect([request("another device"), request(sn), shown()]).toEqual([false, true, "meetings"]);
  // What was planned meanwhile comes behind it.
  const intent = { version: 2, id: "i", sessionId: CHAT, agentId: "main", deviceSn: sn, createdAt: 0 };
  writeOwnedRecord(STORAGE_KEYS.workspaceScheduledShortcutIntent, { ...intent, knownJobIds: [], confirmedJobId: "j" });
  guides.getState().setGuideDeviceSn(sn);
  guides.getState().dismissGuide("meetings");
  await until(() => shown() === "schedules");
  expect(request(sn)).toBe(false);
});

test("damaged, expired and other people's records count as none", async () => {
  const { sn } = await open();
  for (const seen of [
    { version: 2, meetings: true, schedules: true },
    { version: 1, meetings: true, schedules: "yes" },
  ]) {
    storage.setObject(STORAGE_KEYS.workspaceShortcutGuideSeen, seen);
    expect(readSeen()).toEqual({ meetings: false, schedules: false });
    expect(storage.contains(STORAGE_KEYS.workspaceShortcutGuideSeen)).toBe(false);
  }
  const hours = 3600_000;
  for (const [age, isKept] of [
    [hours, true],
    [48 * hours, false],
    [-hours, false],
  ] as const) {
    storage.delete(STORAGE_KEYS.workspaceScheduledShortcutIntent);
    armScheduledShortcutIntent(CHAT, "main", sn, [], Date.now() - age);
    expect(readScheduledShortcutIntent() !== undefined).toBe(isKept);
  }
  armScheduledShortcutIntent(CHAT, "main", sn, []);
  const own = tokenStorage.getUserSub();
  const signIn = (sub: string | undefined) =>
    tokenStorage.setTokens(`e30.${btoa(JSON.stringify({ sub }))}.`, "refresh", "", 3600, { resetUserMetadata: true });
  signIn("u2");
  expect(readScheduledShortcutIntent()).toBeUndefined();
  signIn(own);
  expect(readScheduledShortcutIntent()).toBeDefined();
  // Whoever has to sign in again still has theirs then.
  tokenStorage.clear();
  expect(readScheduledShortcutIntent()).toBeUndefined();
  signIn(own);
  expect(readScheduledShortcutIntent()).toBeDefined();
});

test("of more tasks than can be remembered nobody says which one is new", async () => {
  const { plan } = await open();
  for (let made = 0; made <= 2000; made++) plan(CHAT);
  (await expectPlannedTask("main"))(CHAT);
  expect(readScheduledShortcutIntent()).toMatchObject({ sessionId: CHAT, knownJobIds: null });
});
