import { expect, onTestFinished, test } from "vitest";
import { LocalTaskStatus, LocalTaskType } from "#shared/device-files.ts";
import type { PageNotification } from "#shared/notifications/notice.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { until } from "#test/support/until.ts";
import { invalidateDeviceSession } from "#src/services/local-server/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { type CenterTask, pageUploads, trackDesktopUploadTasks, useTaskCenterStore } from "./index.ts";

test("what the device finishes by itself is told once, unless somebody has called it off", async () => {
  const told: string[] = [];
  const show = ({ title, body }: PageNotification) => Promise.resolve(told.push(`${title}: ${body}`) > 0);
  globalThis.desktop = { notifications: { show } } as never;
  onTestFinished(() => void (globalThis.desktop = undefined));
  const { syncBackgroundTasks } = useTaskCenterStore.getState();
  onTestFinished(() => syncBackgroundTasks());
  const look = async (...statuses: number[]) => {
    const list = statuses.map((status, id) => ({
      id,
      status,
      type: LocalTaskType.Copy,
      name: `Folder ${id}`,
      source_paths: ["/a"],
      target_path: "/b",
    }));
    syncBackgroundTasks({ deviceSn: "MT-1", listTasks: async () => ({ list }) } as unknown as LocalServerClient);
    const { Doing } = LocalTaskStatus;
    const running = () => useTaskCenterStore.getState().backgroundTasks.filter(({ status }) => status === "running");
    await until(() => running().length === statuses.filter((one) => one === Doing).length);
  };
  const { Doing, Finish, Fail, Cancel } = LocalTaskStatus;
  await look(Doing, Doing, Doing, Finish);
  await look(Finish, Fail, Cancel, Finish);
  await until(() => told.length === 2);
  await look(Finish, Fail, Cancel, Finish);
  expect(told.toSorted()).toEqual(["Done on your device: Folder 0", "Your device couldn’t finish this: Folder 1"]);
});

test("an upload of two parts is told when both have ended, also if the first was cleared from the list by then", () => {
  const told: string[] = [];
  const show = (...tasks: [id: string, status: string][]) =>
    useTaskCenterStore.setState({
      tasks: tasks.map(([id, status]) => ({ id, status, transferredBytes: 1 }) as CenterTask),
    });
  onTestFinished(() => show());
  trackDesktopUploadTasks([{ id: "a" }, { id: "b" }], () => told.push("uploaded"));
  show(["a", "running"]);
  show(["a", "completed"], ["b", "running"]);
  show(["b", "running"]);
  expect(told).toEqual([]);
  show(["b", "completed"]);
  show();
  expect(told).toEqual(["uploaded"]);
});

test("a page's uploads go on when their user has to sign in again, and with nobody else", () => {
  onTestFinished(() => localStorage.clear());
  const signIn = (sub: string) =>
    tokenStorage.setTokens(`h.${btoa(JSON.stringify({ sub }))}.s`, "rt", "", 60, { resetUserMetadata: true });
  const seen: unknown[] = [];
  const begin = () =>
    pageUploads.begin({
      deviceSn: "MT-1",
      targetPath: "/a",
      files: [new File(["a"], "a.txt")],
      cancel: () => seen.push("ended"),
      again: () => {},
    });
  const look = () => seen.push(useTaskCenterStore.getState().tasks.length);
  // Whoever was there before, in another test, is somebody else.
  signIn("mia");
  signIn("ann");
  begin();
  tokenStorage.clear();
  signIn("ann");
  look();
  signIn("ben");
  look();
  begin();
  invalidateDeviceSession("account-reset");
  look();
  expect(seen).toEqual([1, "ended", 0, "ended", 0]);
});
