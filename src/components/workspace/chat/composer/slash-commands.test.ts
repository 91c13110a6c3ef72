import { expect, test } from "vitest";
import { filterSlashCommands, slashTokenOf, typedMode } from "./slash-commands.ts";

const idle = { mode: undefined, canChooseMode: true, goal: undefined };
const names = (token: string, context: Parameters<typeof filterSlashCommands>[1] = idle) =>
  filterSlashCommands(token, context).map(({ commandName }) => commandName);

test("a word finds commands by their beginning first, in any language", () => {
  expect(names("")).toEqual(["plan", "goal"]);
  expect(names(" GO ", { ...idle, goal: "running" })).toEqual(["goal", "goal-pause", "goal-stop"]);
  expect(names("o", { ...idle, goal: "paused" })).toEqual(["plan", "goal", "goal-resume", "goal-stop"]);
  expect(names("目标")).toEqual(["goal"]);
  expect(names("xyz")).toEqual([]);
  expect(names("", { ...idle, canChooseMode: false })).toEqual([]);
});

test.each([
  ["/plan write it", { mode: "plan", text: "write it" }],
  ["/goal\nget there", { mode: "goal", text: "get there" }],
  ["/plan", undefined],
  ["please /plan it", undefined],
])("a mode is typed in front of the message: %j", (text, mode) => {
  expect(typedMode(text)).toEqual(mode);
});

test("a path is no command", () => {
  expect(["/", "/pl", "、计划", "／", "/etc/hosts is gone", "a /b"].map(slashTokenOf)).toEqual([
    "",
    "pl",
    "计划",
    "",
    undefined,
    undefined,
  ]);
});
