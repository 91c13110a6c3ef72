import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { parseAppPlatformPending } from "#src/services/apps/platform-actions.ts";
import { createLocalServerClient } from "#src/services/local-server/client.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { useAppPlatformPendingQueue } from "./pending-queue.ts";
import { AppPlatformActionDialog } from "./platform-action-dialog.tsx";

test("a question that comes under a finger on its way down decides nothing", async () => {
  const { client, device } = await clientForTest();
  const id = device.askToAct({ kind: "grant", app: "notes", action: "mail.send" });
  const pending = parseAppPlatformPending({ id, kind: "grant", app: "notes", action: "mail.send" })!;
  onTestFinished(cleanup);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const onDone = vi.fn();
  const onLater = vi.fn();
  render(
    <AppPlatformActionDialog
      client={client}
      pending={pending}
      appDisplayName="Notes"
      remaining={0}
      onDone={onDone}
      onLater={onLater}
    />,
  );
  const press = () => {
    for (const name of ["Allow once", "Always allow", "Don’t allow", "Later"])
      fireEvent.click(screen.getByRole("button", { name }));
  };
  vi.advanceTimersByTime(590);
  press();
  expect([device.acted, onLater.mock.calls.length]).toEqual([[], 0]);
  vi.advanceTimersByTime(20);
  vi.useRealTimers();
  // The first press counts, and those that follow while it is under way don't.
  press();
  await expect.poll(() => onDone.mock.calls.length).toBe(1);
  expect([device.acted, onLater.mock.calls.length]).toEqual([["notes mail.send"], 0]);
});

test("a question that was put off stays put off when the way to its device changes, and no other one vanishes", async () => {
  const { client, device } = await clientForTest();
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  onTestFinished(() => void vi.restoreAllMocks());
  onTestFinished(cleanup);
  const [first, second] = ["mail.send", "mail.read"].map((action) =>
    device.askToAct({ kind: "grant", app: "notes", action }),
  );
  const { result, rerender } = renderHook(({ way }) => useAppPlatformPendingQueue(way, true), {
    initialProps: { way: client },
  });
  await expect.poll(() => result.current.items.length).toBe(2);
  act(() => result.current.snooze(first!));
  rerender({ way: createLocalServerClient(device.host, device.sn, device.port) });
  expect(result.current.items.map(({ id }) => id)).toEqual([second]);
  expect(result.current.open).toHaveLength(2);
});
