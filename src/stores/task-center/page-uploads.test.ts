import { expect, test } from "vitest";
import { PageUploads } from "./page-uploads.ts";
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
