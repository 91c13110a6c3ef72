import { act, cleanup, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { LocalTaskStatus, LocalTaskType } from "#shared/device-files.ts";
import type { PageNotification } from "#shared/notifications/notice.ts";
import { fileOpStarted } from "#src/services/device-files/file-op-started.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type CenterTask, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { until } from "#test/support/until.ts";
import { signOutNotes } from "#src/utils/session/sign-out-notes.ts";
import { TaskCenter } from "./rail-transfers.tsx";

test("the device is asked as soon as it has begun something", async () => {
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  const listTasks = vi.fn(async () => ({ list: [] }));
  const result = connectionTo("MT-1", { deviceSn: "MT-1", listTasks });
  useConnectionStore.setState({ phase: "connected", targetSn: "MT-1", result });
  await renderInRouter(<TaskCenter />);
  await until(() => listTasks.mock.settledResults.length > 0);
  listTasks.mockClear();
  fileOpStarted.tell("MT-2");
  expect(listTasks).not.toHaveBeenCalled();
  fileOpStarted.tell("mt-1");
  expect(listTasks).toHaveBeenCalledOnce();
});

test("what the device finishes while its connection is renewed is told", async () => {
  const told: string[] = [];
  const show = ({ body }: PageNotification) => Promise.resolve(told.push(body) > 0);
  globalThis.desktop = { notifications: { show } } as never;
  onTestFinished(() => {
    cleanup();
    globalThis.desktop = undefined;
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  const connect = (status: number) => {
    const copy = { id: 1, status, type: LocalTaskType.Copy, name: "Trips", source_paths: ["/a"], target_path: "/b" };
    const result = connectionTo("MT-1", { deviceSn: "MT-1", listTasks: async () => ({ list: [copy] }) });
    act(() => useConnectionStore.setState({ phase: "connected", targetSn: "MT-1", result }));
  };
  connect(LocalTaskStatus.Doing);
  await renderInRouter(<TaskCenter />);
  await until(() => useTaskCenterStore.getState().backgroundTasks.length > 0);
  act(() => useConnectionStore.setState({ phase: "reconnecting", result: null }));
  connect(LocalTaskStatus.Finish);
  await until(() => told.length > 0);
  expect(told).toEqual(["Trips"]);
});

test("an upload that fails while the window has the focus is told, with a way to it, unless the user looks at it", async () => {
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  onTestFinished(() => {
    vi.restoreAllMocks();
    cleanup();
    useTaskCenterStore.setState(useTaskCenterStore.getInitialState(), true);
  });
  const show = (tasks: Record<string, string>, modalOpen = false) => {
    const made = Object.entries(tasks).map(([title, status]) => ({
      id: title,
      type: "upload",
      title,
      status,
      children: [],
      ...(title === "Backup" && { ofImport: true }),
    }));
    act(() => useTaskCenterStore.setState({ modalOpen, tasks: made as unknown as CenterTask[] }));
  };
  show({ Old: "failed", Backup: "running", Roof: "running", Wall: "running", Door: "running" });
  await renderInRouter(<TaskCenter />);
  show({ Old: "failed", Roof: "running", Wall: "running", Door: "failed", Backup: "running" }, true);
  show({ Old: "failed", Backup: "failed", Roof: "failed", Wall: "failed", Door: "failed" });
  const button = await screen.findByRole("button", { name: "Show" });
  // What an import sends is its own affair.
  expect(button.closest("li")?.textContent).toMatch(/Roof|Wall/);
  act(() => button.click());
  expect(useTaskCenterStore.getState()).toMatchObject({ modalOpen: true, activeTab: "upload" });
  show({ Roof: "running" });
  show({ Roof: "failed" });
  await screen.findByRole("button", { name: "Show" });
  act(() => useTaskCenterStore.getState().openCenter());
  await waitFor(() => expect(screen.queryByRole("button", { name: "Show" })).toBeNull());
});

test("whoever signs out hears what becomes of the transfers that still move", async () => {
  onTestFinished(() => {
    cleanup();
    useTaskCenterStore.setState(useTaskCenterStore.getInitialState(), true);
  });
  await renderInRouter(<TaskCenter />);
  const saidOf = (task: Partial<CenterTask>) => {
    act(() => useTaskCenterStore.setState({ tasks: [{ id: "a", type: "upload", title: "a", ...task } as CenterTask] }));
    return signOutNotes.all();
  };
  expect([
    saidOf({ status: "completed" }),
    saidOf({ status: "paused" }),
    saidOf({ status: "queued" }),
    saidOf({ status: "running", ofPage: true }),
  ]).toEqual([
    [],
    [],
    ["Transfers in progress will pause until you sign in again."],
    ["Uploads in progress will be cancelled."],
  ]);
});
