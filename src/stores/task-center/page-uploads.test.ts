import { expect, test } from "vitest";
import type { LostUpload } from "./lost-uploads.ts";
import { PAGE_RELOADED, PageUploads } from "./page-uploads.ts";
import type { CenterTask } from "./records.ts";

test("an upload is at 100 percent only when the device has all of it", () => {
  let shown: CenterTask | undefined;
  const uploads = new PageUploads((task) => (shown = task));
  const files = [new File(["x".repeat(999)], "a.txt"), new File(["y"], "b.txt")];
  const tell = uploads.begin({ deviceSn: "D", targetPath: "/data", files, cancel: () => {}, again: () => {} });
  const percents = () => [shown?.progress, ...(shown?.children.map(({ progress }) => progress) ?? [])];
  tell(0, { status: "running", progress: 100 });
  const isSent = percents();
  tell(0, { status: "completed", progress: 100 });
  const isOneThere = percents();
  tell(1, { status: "completed", progress: 100 });
  expect([isSent, isOneThere, percents()]).toEqual([
    [99, 99, 0],
    [99, 100, 0],
    [100, 100, 100],
  ]);
});

test("what a reload has cut is named by the next page, and forgotten once the user has seen to it", () => {
  let kept: readonly LostUpload[] = [];
  const shown = new Map<string, CenterTask>();
  const open = () =>
    new PageUploads(
      (task) => shown.set(task.id, task),
      (lost) => (kept = lost),
    );
  const before = open();
  const files = ["a.txt", "b.txt", "c.txt"].map((name) => new File(["x"], name));
  const tell = before.begin({ deviceSn: "D", targetPath: "/data", files, cancel: () => {}, again: () => {} });
  tell(0, { status: "completed", progress: 100 });
  tell(1, { status: "running", progress: 50 });
  before.remember();
  expect(kept).toEqual([{ deviceSn: "D", targetPath: "/data", names: ["b.txt", "c.txt"] }]);
  shown.clear();
  const next = open();
  next.showLost(kept);
  const [task] = shown.values();
  expect(task).toMatchObject({ status: "failed", errorCode: PAGE_RELOADED, account: { wanted: 2, left: 2 } });
  next.forget(task!.id);
  expect(kept).toEqual([]);
});
