import { expect, test } from "vitest";
import type { TownMovementIntent, TownResident } from "../../../activities/movement.ts";
import { screensOf, workstationScreens, type MonitorPair } from "./kinds.ts";

test("both screens of a desk show what its agent is at", () => {
  const table: [state: TownResident["visualState"], tool: string | undefined, ...screens: MonitorPair][] = [
    ["idle", undefined, "standby", "standby"],
    ["thinking", undefined, "thinking", "workflow"],
    ["replying", undefined, "replying", "documents"],
    ["clarify", undefined, "clarify", "browser"],
    ["done", undefined, "done", "workflow"],
    ["error", undefined, "error", "terminal"],
    ["tool", undefined, "workflow", "terminal"],
    ["tool", "todo", "workflow", "terminal"],
    ["tool", " Bash ", "terminal", "browser"],
    ["tool", "execute_code", "terminal", "browser"],
    ["tool", "write_file", "documents", "workflow"],
    ["tool", "web_search", "browser", "documents"],
    ["tool", "Browser_Navigate", "browser", "documents"],
    ["tool", "image_generate", "media", "workflow"],
    ["tool", "mcp_studio__video_cut", "media", "workflow"],
    ["tool", "notion-update-page", "documents", "workflow"],
    ["tool", "calendar_create_event", "workflow", "terminal"],
  ];
  for (const [visualState, toolName, ...screens] of table)
    expect([toolName ?? visualState, screensOf({ visualState, ...(toolName ? { toolName } : {}) })]).toEqual([
      toolName ?? visualState,
      screens,
    ]);
});

test("a game is where it is played, until somebody works there", () => {
  const resident = (id: string, deskIndex: number, visualState: TownResident["visualState"] = "idle") =>
    ({ sourceAgentId: id, deskIndex, visualState }) as TownResident;
  const plan = (activity: string, slot: string, phase = "performing") =>
    ({ activity, phase, interactionSlotId: slot }) as TownMovementIntent;
  const shown = (plans: [string, TownMovementIntent][], ...team: TownResident[]) =>
    [...workstationScreens(team, new Map(plans), (slot) => Number(slot.slice(5)))].toSorted(([a], [b]) => a - b);
  const guest = plan("gaming", "desk-3");
  expect(shown([["ada", guest]], resident("ada", 0))).toEqual([[3, ["star-raider", "star-raider"]]]);
  expect(shown([["ada", { ...guest, phase: "approaching" }]], resident("ada", 0))).toEqual([]);
  const working = resident("eve", 3, "thinking");
  const both = shown(
    [
      ["ada", guest],
      ["eve", plan("desk", "desk-3")],
    ],
    resident("ada", 0),
    working,
  );
  expect(both).toEqual([[3, ["thinking", "workflow"]]]);
});
