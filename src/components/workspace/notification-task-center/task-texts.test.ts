import { expect, test } from "vitest";
import { LocalTaskStatus, LocalTaskType } from "#shared/device-files.ts";
import { i18n } from "#src/i18n/transfer.ts";
import { localTaskToCenterTask } from "#src/stores/task-center/records.ts";
import { placeWords } from "./place-words.ts";
import { taskLine, taskTitle } from "./task-texts.ts";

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
