import { expect, test, vi } from "vitest";
import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { openNotificationWithRead, openTolvNotification, tolvNotificationReturnTo } from "./billing-notices.ts";

const notice = (kind: string, type: string, id?: unknown, more: object = {}): ServerNotification => ({
  id: "1",
  kind,
  template_key: kind,
  target: { type, params: { object_id: id }, ...more },
});
const [plan, payment] = ["tolv.subscription.renewed", "tolv.payment.succeeded"];

test.each<[ServerNotification, string | null]>([
  [notice(plan, "account.subscription", "123"), "/credits?notification_view=subscription&notification_ref=123"],
  [notice(plan, "account.subscription", "0123"), null],
  [notice(plan, "account.subscription", "1".repeat(20)), null],
  [notice(plan, "account.subscription", 123), null],
  [notice(plan, "account.order", "A1"), null],
  [notice(payment, "account.order", "A_1-b"), "/payment/success?order_no=A_1-b"],
  [notice(payment, "account.order", "../credits"), null],
  [notice(payment, "account.credits"), "/credits?notification_view=credits"],
  [notice(payment, "account.credits", undefined, { path: "https://elsewhere.example" }), null],
  [{ ...notice(payment, "account.credits"), template_key: plan }, null],
  [notice("tolv.credits.granted", "account.credits"), "/credits?notification_view=credits"],
  [notice("agent.task.done", "account.subscription", "123"), null],
])("the billing notice %j leads to %s", (given, route) => expect(tolvNotificationReturnTo(given)).toBe(route));

test("a billing notice opens the region's own portal once, and is read only when that has opened", async () => {
  const { home } = await signedInPage();
  const opened = vi.fn<(address: string) => Promise<boolean>>().mockResolvedValue(true);
  globalThis.desktop = { ...globalThis.desktop, openExternalChecked: opened };
  const given = notice(payment, "account.credits");
  const markRead = vi.fn(async () => {});
  await Promise.all([openTolvNotification(given), openNotificationWithRead(given, markRead)]);
  expect([opened.mock.calls.length, markRead.mock.calls.length]).toEqual([1, 1]);
  const portal = home.clouds.Global.url;
  expect(new URL(opened.mock.lastCall?.[0] ?? "").origin).toBe(portal);

  // An address of somebody else isn't opened, whoever sent it.
  const clouds = globalThis.desktop.clouds ?? {};
  globalThis.desktop = {
    ...globalThis.desktop,
    clouds: { ...clouds, Global: { ...clouds.Global!, portal: "https://portal.example" } },
  };
  await expect(openNotificationWithRead(given, markRead)).rejects.toThrow("Unable to open billing notification");
  globalThis.desktop = { ...globalThis.desktop, clouds, openExternalChecked: async () => false };
  await expect(openNotificationWithRead(given, markRead)).rejects.toThrow("Unable to open billing notification");
  await expect(openTolvNotification({ ...given, target: undefined } as never)).rejects.toThrow(
    "Invalid billing notification target",
  );
  expect([opened.mock.calls.length, markRead.mock.calls.length]).toEqual([1, 1]);
});
