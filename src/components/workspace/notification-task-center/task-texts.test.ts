import { expect, test } from "vitest";
import { LocalTaskStatus, LocalTaskType } from "#shared/device-files.ts";
import { i18n } from "#src/i18n/transfer.ts";
import type { TransferAccount } from "#shared/transfer/account.ts";
import type { CenterTask } from "#src/stores/task-center/index.ts";
import { localTaskToCenterTask } from "#src/stores/task-center/records.ts";
import { placeWords } from "./place-words.ts";
import { retryText, taskLine, taskTitle } from "./task-texts.ts";

const MEGABYTE = 1024 ** 2;

test("of the device's own work the list says what is done, and in words why it failed", () => {
  const { Doing, Finish, Fail } = LocalTaskStatus;
  const words = placeWords([{ id: "main", name: "Tolv" }]);
  const { Copy, Move, Compress, Decompress } = LocalTaskType;
  const line = (type: number, status: number, facts = {}) => {
    const task = {
      id: 1,
      type,
      status,
      name: "Trip",
      source_paths: ["/a/Trip"],
      error_msg: "",
      target_path: "/data/user/Holidays/Trips/",
      ...facts,
    };
    return taskLine(localTaskToCenterTask(task, "MT-1"), i18n.getFixedT("en", "transfer"), words);
  };
  expect([
    line(Move, Doing, { total_size: 2 * MEGABYTE, complete_size: MEGABYTE }),
    line(Compress, Doing, { target_path: "" }),
    line(Decompress, Finish, { total_size: 2 * MEGABYTE, target_path: "/data/user" }),
    line(Copy, Finish, { target_path: "/data/agents/data/main" }),
    line(Move, Fail, { error_code: 62_002 }),
    line(Move, Fail, { error_code: 62_028 }),
    line(Move, Fail, { error_code: 1 }),
  ]).toEqual([
    "Moving to “Trips”, 1.0 MB of 2.0 MB",
    "Compressing",
    "Unpacked to “My files”, 2.0 MB",
    "Copied to “Tolv”",
    "The file isn’t on your device any more",
    "Your device is full",
    "Something went wrong",
  ]);
});

test("what is missing stands in numbers or by name, as whoever moved the files has told it", () => {
  const t = i18n.getFixedT("en", "transfer");
  const line = (status: CenterTask["status"], account: Partial<TransferAccount>, errorCode?: string) => {
    const sum = { arrived: 0, present: 0, failed: 0, left: 0, ...account };
    const wanted = sum.arrived + sum.present + sum.failed + sum.left;
    const whole = { closedFolders: 0, isOpen: false, failures: [], links: 0, linkNames: [], ...sum, wanted };
    const task = { type: "upload", status, errorCode, account: whole, totalBytes: MEGABYTE } as unknown as CenterTask;
    return `${taskLine(task, t, placeWords([]))} | ${retryText(task, t)}`;
  };
  const named = (...names: string[]) => names.map((name) => ({ name: `Trip/${name}`, error: "FILE_INVALID_NAME" }));
  const full = "DEVICE_SPACE_NOT_ENOUGH";
  expect([
    line("failed", { arrived: 9, failed: 1, left: 20 }, full),
    line("failed", { left: 30 }, full),
    line("failed", { left: 1 }, full),
    line("failed", { arrived: 9, left: 3, isOpen: true }, full),
    line("failed", { arrived: 3, failed: 1, failures: named("a") }, "FILE_INVALID_NAME"),
    line("failed", { arrived: 3, failed: 4, failures: named("a", "b", "c") }, "FILE_INVALID_NAME"),
    line("failed", { arrived: 3, closedFolders: 1, failures: named("Private") }, "FILE_PERMISSION_DENIED"),
    line("cancelled", { arrived: 17, left: 43 }),
    line("cancelled", { left: 43 }),
    line("completed", { arrived: 2, present: 3, links: 1 }),
    line("completed", { present: 3 }),
    line("completed", { arrived: 1 }),
  ]).toEqual([
    "Your device is full. 21 of 30 files are missing | Send the other 21",
    "Your device is full. 30 of 30 files are missing | Try again",
    "Your device is full | Try again",
    "Your device is full, 9 files arrived | Try again",
    "\u2068a\u2069: Its name can’t be used there | Send the missing file",
    "4 of 7 files are missing: a, b, c | Send the other 4",
    "1 folder couldn’t be opened: Private | Try again",
    "Cancelled, 17 of 60 files arrived | Send the other 43",
    "Cancelled | Try again",
    "2 files, 3 already there, 1 link not sent | Try again",
    "Skipped, already there | Try again",
    "1.0 MB | Try again",
  ]);
});

test("a task of the device that is about several things says so", () => {
  const title = (name: string, source_paths: string[]) => {
    const task = { id: 1, type: LocalTaskType.Copy, status: LocalTaskStatus.Doing, error_msg: "", target_path: "/b" };
    return taskTitle(localTaskToCenterTask({ ...task, name, source_paths }, "MT-1"), i18n.getFixedT("en", "transfer"));
  };
  expect([
    title("a.txt", ["/a/a.txt"]),
    title("a.txt", ["/a/a.txt", "/a/b.txt"]),
    title("2 files", ["/a", "/b"]),
  ]).toEqual(["a.txt", "a.txt, 1 more", "2 files"]);
});
