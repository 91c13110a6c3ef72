import { act, cleanup, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { NotificationOpen } from "#shared/bridge/notification-calls.ts";
import { notificationCentre, useNotificationCentre } from "#src/stores/notifications/centre.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { NoticeLinks } from "./notice-links.ts";
import { noticeRows } from "./rows.ts";

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
});
const PAGE = "/workspace/chat/main?conversationId=c";

/** A signed-in page, and the system that tells it which notice was pressed. */
async function pageWithNotices() {
  const { home } = await signedInPage();
  let hear: (opened: NotificationOpen) => void = () => {};
  const { notifications } = globalThis.desktop ?? {};
  globalThis.desktop = {
    ...globalThis.desktop,
    notifications: { ...notifications, onOpen: (listener) => ((hear = listener), () => {}) },
  };
  return { cloud: home.clouds.Global, press: (opened: NotificationOpen) => hear(opened) };
}

test("a pressed notice leads to what it is about also where notices can't be looked at", async () => {
  const { cloud, press } = await pageWithNotices();
  const { demoAccounts: _, ...clouds } = globalThis.desktop?.clouds ?? {};
  globalThis.desktop = { ...globalThis.desktop, clouds } as typeof globalThis.desktop;
  const router = await renderInRouter(<NoticeLinks />, PAGE);
  const refusal = () => screen.queryByText("Notifications can’t be shown here yet.");
  const notificationId = cloud.notify("demo@example.com", { kind: "connector.expired" }) ?? "";
  await act(async () => press({ notificationId }));
  await expect.poll(() => router.state.location.href).toBe(`${PAGE}&settings=connectors`);
  expect(refusal()).toBeNull();
  const reminder = cloud.notify("demo@example.com", { kind: "calendar.reminder" }) ?? "";
  await act(async () => press({ notificationId: reminder }));
  await waitFor(() => expect(refusal()).toBeTruthy());
});

test.each(["settings=notifications", "settings=notification-settings", "notificationCenter=true"])(
  "where notices can't be looked at, %s leads to the general settings and says so",
  async (asked) => {
    const router = await renderInRouter(<NoticeLinks />, `${PAGE}&${asked}`);
    expect(await screen.findByText("Notifications can’t be shown here yet.")).toBeTruthy();
    await expect.poll(() => router.state.location.href).toBe(`${PAGE}&settings=settings`);
  },
);

test("links and pressed notices of the system lead to what they are about", async () => {
  const { cloud, press } = await pageWithNotices();
  const router = await renderInRouter(<NoticeLinks />, `${PAGE}&settings=notifications`);
  await expect.poll(() => [router.state.location.href, useNotificationCentre.getState().isOpen]).toEqual([PAGE, true]);
  useNotificationCentre.setState({ isOpen: false });

  const notificationId = cloud.notify("demo@example.com", { kind: "connector.expired" }) ?? "";
  await act(async () => press({ notificationId }));
  await expect.poll(() => router.state.location.href).toBe(`${PAGE}&settings=connectors`);
  await expect.poll(() => cloud.noticesOf("demo@example.com")[0]?.["read_at"]).toBeTruthy();
  // What leads nowhere is shown where it stands.
  const reminder = cloud.notify("demo@example.com", { kind: "calendar.reminder" }) ?? "";
  await act(async () => press({ notificationId: reminder }));
  await expect.poll(() => useNotificationCentre.getState().isOpen).toBe(true);
  await act(async () => press({ target: "meeting-records" }));
  await expect.poll(() => router.state.location.pathname).toBe("/workspace/meetings");
  await notificationCentre.refresh();
});

test("a chat has one row, which is read and deleted with the older ones", async () => {
  const { cloud } = await pageWithNotices();
  const target = { type: "agent.session", agent_id: "main", session_id: "a", device_sn: "MT-1" };
  for (const session_id of ["a", "b", "a"])
    cloud.notify("demo@example.com", { kind: "agent.task.done", target: { ...target, session_id } });
  const all = () => cloud.noticesOf("demo@example.com").filter(({ kind }) => kind === "agent.task.done");
  await notificationCentre.refresh();
  const rows = () =>
    noticeRows(useNotificationCentre.getState().items, 0).flatMap((row) =>
      "notice" in row && row.notice.kind === "agent.task.done" ? [row.notice] : [],
    );
  expect(rows().map(({ target: to }) => to?.session_id)).toEqual(["a", "b"]);
  await notificationCentre.markReadNotice(rows()[0]!);
  expect(all().filter((one) => one["read_at"])).toHaveLength(2);
  await notificationCentre.remove(rows()[0]!);
  expect(all()).toHaveLength(1);
  expect(rows().map(({ target: to }) => to?.session_id)).toEqual(["b"]);
});

test("each day has its name once, also when a notice doesn't say when it was", () => {
  const today = new Date(2026, 2, 4).getTime();
  const at = (hours: number) => new Date(today + hours * 3_600_000).toISOString();
  const notices = [at(9), at(1), undefined, at(-2), at(-60), "nonsense"].map((created_at, id) => ({
    id: String(id),
    ...(created_at && { created_at }),
  }));
  const days = noticeRows(notices, today).map((row) => ("day" in row ? row.day : row.key));
  expect(days).toEqual(["Today", "0", "1", "2", "Yesterday", "3", "Sunday, March 1", "4", "5"]);
});
