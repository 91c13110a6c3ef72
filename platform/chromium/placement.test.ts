import { expect, test } from "vitest";
import { plainLooks, WindowModel } from "../common/window-model.ts";
import type { Bounds } from "../shell.ts";
import type { Helper } from "./helper.ts";
import type { SystemWindow, WindowChange } from "./helper-world.ts";
import { Placement } from "./placement.ts";

type Beginning = { bounds: Bounds; visible: boolean; asked: SystemWindow["state"]; hasOuterFrame?: boolean };

const screen = { x: 0, y: 36, width: 1280, height: 764 };

function placed({ bounds, visible, asked, hasOuterFrame }: Beginning) {
  const window = new WindowModel({
    id: 1,
    role: "question",
    bounds,
    visible,
    looks: { ...plainLooks, resizable: false, maximizable: false },
    origin: "http://app.test",
    displays: () => [{ id: "1", primary: true, bounds: screen, workArea: screen }],
    log: () => {},
  });
  const changes: WindowChange[] = [];
  const helper = { call: async (_run: unknown, _id: number, change: WindowChange) => void changes.push(change) };
  return { window, changes, placement: new Placement(window, helper as unknown as Helper, 1, asked, hasOuterFrame) };
}

test("a window that the system shows by itself gets the place that it was to have", async () => {
  const bounds = { x: 100, y: 80, width: 440, height: 180 };
  const { window, changes, placement } = placed({ bounds, visible: false, asked: "minimized" });
  const itsOwn: SystemWindow = { id: 1, state: "normal", left: 10, top: 10, width: 1050, height: 700, focused: false };
  // What is told right after the start is still on the way.
  await expect
    .poll(async () => {
      await placement.reported(itsOwn);
      return changes;
    })
    .toEqual([{ left: 100, top: 80, width: 440, height: 180 }]);
  expect(window.state).toMatchObject({ visible: true, bounds });
});

test("a window over all of its display has its title bar on the screen, and is an ordinary one to the host", async () => {
  const { window, changes, placement } = placed({
    bounds: screen,
    visible: true,
    asked: "normal",
    hasOuterFrame: true,
  });
  await placement.place(window.state);
  const now: SystemWindow = { id: 1, state: "maximized", left: 0, top: 20, width: 1280, height: 780, focused: true };
  await expect
    .poll(async () => {
      await placement.reported(now);
      return window.state;
    })
    .toMatchObject({ mode: "normal", bounds: screen, focused: true });
  const card = { x: 340, y: 36, width: 600, height: 764 };
  await placement.place({ ...window.state, bounds: card });
  const to = { left: 340, top: 36, width: 600 };
  expect(changes).toEqual([
    { state: "maximized" },
    { state: "normal" },
    { ...to, height: 763 },
    { ...to, height: 764 },
  ]);
});
