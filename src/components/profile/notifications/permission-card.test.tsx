import { act, cleanup, render, screen } from "@testing-library/react";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { loadNotices } from "#src/components/ui/notify.tsx";
import { useNotificationPermissionStore } from "#src/stores/notification-permission.ts";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { SystemNotificationPermissionCard } from "./permission-card.tsx";

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
  useNotificationPermissionStore.setState({ permission: undefined });
});

/** The workspace page on macOS, whose module says what stands in the script. */
async function onMac(script: string) {
  const path = join(temporaryFolder(), "permission.cjs");
  writeFileSync(path, `let status = 0; let asked = 0; ${script}`);
  const settings = { MORVANE_NOTIFICATION_PERMISSION_MODULE: path };
  const application = hostForTest({ platform: "darwin", settings });
  globalThis.desktop = await application.open();
  await loadNotices();
  await act(async () => render(<SystemNotificationPermissionCard />));
  return application;
}
const module = (read: string, request = "false") =>
  `exports.getNotificationPermission = (tell) => { ${read}; return true; };
   exports.requestNotificationPermission = (tell) => { ${request}; return true; };`;

test.each([
  ["1", "Morvane Tolv isn’t allowed to show them. You can change that in the system’s settings.", "Open settings"],
  ["2", "Morvane Tolv is allowed to show them.", "Open settings"],
  ["'?'", "The system doesn’t say whether Morvane Tolv may show them.", "Open settings"],
])("the card tells what the system says: %s", async (status, text, action) => {
  const { asked } = await onMac(module(`tell(${status})`));
  expect((await screen.findByRole("status")).textContent).toBe(text);
  await act(async () => screen.getByRole("button", { name: action }).click());
  await expect.poll(() => asked.some(({ what }) => /open/i.test(what))).toBe(true);
});

test("who was never asked is asked once, and the card then tells the answer", async () => {
  await onMac(module("tell(status)", "status = 2; asked += 1; tell(asked === 1 ? 2 : 99)"));
  await act(async () => (await screen.findByRole("button", { name: "Allow" })).click());
  expect(await screen.findByText("Morvane Tolv is allowed to show them.")).toBeTruthy();
  await act(async () => useNotificationPermissionStore.getState().considerFirstChatSend("a", "b"));
  expect(await screen.findByText("Morvane Tolv is allowed to show them.")).toBeTruthy();
});

test("other systems have no such card", async () => {
  globalThis.desktop = await hostForTest().open();
  render(<SystemNotificationPermissionCard />);
  expect(document.body.textContent).toBe("");
});
