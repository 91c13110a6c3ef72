import { expect, onTestFinished, test } from "vitest";
import { clearServerNotifications } from "#src/services/notifications/clear.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { notificationCentre, useNotificationCentre } from "./centre.ts";
import { changeWishes, followOtherWishes, loadWishes, useWishes } from "./wishes.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { agentPushKindEnabledInPreferences, switchedAgentPushKind } from "#src/services/notifications/preferences.ts";

const ME = "demo@example.com";
const FEED = "/v1/api/notifications";
const now = useNotificationCentre.getState;

async function open(notices = 0) {
  const { home } = await signedInPage();
  const cloud = home.clouds.Global;
  cloud.noticesOf(ME).length = 0;
  for (let at = 0; at < notices; at++) cloud.notify(ME, { kind: "calendar.reminder", id: `n${at}` });
  await notificationCentre.refresh();
  return cloud;
}

test("5,000 notices come page by page, each once, though others arrive and go meanwhile", async () => {
  const cloud = await open(5000);
  cloud.notify(ME, { kind: "device.update", id: "new" });
  for (let pages = 0; pages < 200 && now().next < now().total; pages++) {
    await notificationCentre.loadMore();
    if (pages === 3) await notificationCentre.remove(now().items[7]!);
  }
  const ids = now().items.map(({ id }) => id);
  expect([ids.length, new Set(ids).size, ids.includes("n0"), cloud.noticesOf(ME).length]).toEqual([
    4999,
    4999,
    true,
    5000,
  ]);
});

test("reading, deleting and clearing survive a lost answer; what the cloud refuses comes back", async () => {
  const cloud = await open(150);
  const [first, second, third] = now().items;
  cloud.fail(`POST ${FEED}/${first!.id}/read`, "lost-answer");
  await notificationCentre.markReadNotice(first!);
  cloud.fail(`DELETE ${FEED}/${second!.id}`, "lost-answer");
  await notificationCentre.remove(second!);
  cloud.fail(`DELETE ${FEED}/${third!.id}`, { code: "unavailable", reason: "BUSY" });
  await expect(notificationCentre.remove(third!)).rejects.toThrow();
  expect(
    now()
      .items.slice(0, 2)
      .map(({ id, read_at }) => [id, Boolean(read_at)]),
  ).toEqual([
    [first!.id, true],
    [third!.id, false],
  ]);
  expect([cloud.noticesOf(ME)[0]?.["read_at"] !== null, cloud.noticesOf(ME).length]).toEqual([true, 149]);
  await expect.poll(() => now().unread).toBe(148);
  await notificationCentre.markAllRead();
  await expect.poll(() => now().unread).toBe(0);

  cloud.fail(`DELETE ${FEED}/${first!.id}`, "lost-answer");
  cloud.fail(`DELETE ${FEED}/${third!.id}`, { code: "unavailable", reason: "BUSY" });
  await expect(clearServerNotifications(() => false)).rejects.toThrow("Failed to delete 1 of 149 notifications");
  expect(cloud.noticesOf(ME).map((one) => one["id"])).toEqual([third!.id]);
  await clearServerNotifications(() => false);
  expect(cloud.noticesOf(ME)).toEqual([]);
});

test("switching a kind off leaves the finer kinds as they were, on all computers", async () => {
  await open();
  await loadWishes();
  const isOn = (kind: string) => agentPushKindEnabledInPreferences(kind, useWishes.getState().items ?? []);
  await changeWishes(switchedAgentPushKind("agent.task.done", false, useWishes.getState().items ?? []));
  useWishes.setState({ items: undefined });
  await loadWishes();
  expect([isOn("agent.task.done"), isOn("agent.cron")]).toEqual([false, true]);
});

test("what another window of the account switches holds here at once", async () => {
  await open();
  await loadWishes();
  onTestFinished(followOtherWishes());
  const other = new BroadcastChannel("morvane:notification-wishes");
  onTestFinished(() => other.close());
  const before = useWishes.getState().items ?? [];
  const tell = (owner: string | undefined, kind: "agent.task.done" | "agent.cron") =>
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
    other.postMessage({ owner, items: switchedAgentPushKind(kind, false, before) });
  tell("somebody else", "agent.task.done");
  tell(tokenStorage.getUserSub(), "agent.cron");
  await expect.poll(() => useWishes.getState().items).not.toEqual(before);
  const isOn = (kind: string) => agentPushKindEnabledInPreferences(kind, useWishes.getState().items ?? []);
  expect([isOn("agent.task.done"), isOn("agent.cron")]).toEqual([true, false]);
});
