import { randomBytes } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { TaskCenterTask } from "#shared/transfer/task-center.ts";
import { transferPage } from "#test/support/transfer-page.ts";

type Tasks = NonNullable<DesktopBridge["tasks"]>;
const MEGABYTE = 1024 * 1024;

const taskOf = async (tasks: Tasks, id: string) => (await tasks.list!()).tasks.find((task) => task.id === id);
/** The task once it has come so far. */
async function becomes(tasks: Tasks, id: string, ...statuses: string[]): Promise<TaskCenterTask> {
  await expect.poll(async () => statuses.includes((await taskOf(tasks, id))?.status ?? "gone")).toBe(true);
  return (await taskOf(tasks, id)) as TaskCenterTask;
}
const upload = (path: string) => ({ path, name: path.split("/").at(-1)!, size: 0 });

test("files go to a device and back from the page's word on, and everybody sees them move", async () => {
  const { here, there, tasks, session, host } = await transferPage();
  const bytes = randomBytes(3 * MEGABYTE);
  await writeFile(join(here, "a.bin"), bytes);
  const seen: string[] = [];
  tasks.onChanged!(({ changed }) => seen.push(...changed.map(({ status }) => status)));
  const request = { ...session, targetDir: "/in", files: [upload(join(here, "a.bin"))] };
  const up = await tasks.enqueueUpload!(request);
  expect(up).toMatchObject({ type: "upload", title: "a.bin", deviceSn: session.deviceSn });
  expect(await becomes(tasks, up.id, "completed", "failed")).toMatchObject({ progress: 100, totalBytes: bytes.length });
  expect((await readFile(join(there, "in/a.bin"))).equals(bytes)).toBe(true);
  expect(seen.at(-1)).toBe("completed");

  const back = join(here, "back");
  await mkdir(back);
  const files = [{ path: "/in/a.bin", size: bytes.length }];
  const down = await tasks.enqueueDownload!({ ...session, targetDir: back, files });
  expect(await becomes(tasks, down.id, "completed", "failed")).toMatchObject({ status: "completed", localPath: back });
  expect((await readFile(join(back, "a.bin"))).equals(bytes)).toBe(true);
  expect(host.relaunch.runningTransfers()).toBe(0);
  expect((await tasks.clear!("upload", "completed")).tasks.map(({ id }) => id)).toEqual([down.id]);
});
