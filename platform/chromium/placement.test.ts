import { expect, test, vi } from "vitest";
import { plainLooks, type WindowDriver, WindowModel } from "../common/window-model.ts";
import type { Helper } from "./helper.ts";
import type { SystemWindow, WindowChange } from "./helper-world.ts";
import { Placement } from "./placement.ts";

test.each([
  ["that begins hidden", false],
  ["that has come back minimised", true],
])("a window %s gets its own place when the system shows it", async (_, isMinimized) => {
  const bounds = { x: 100, y: 80, width: 440, height: 180 };
  const window = new WindowModel({
    id: 1,
    role: "question",
    bounds,
    visible: isMinimized,
    looks: plainLooks,
    origin: "http://app.test",
    displays: () => [],
    log: () => {},
  });
  if (isMinimized) window.reported({ mode: "minimized" });
  const changes: WindowChange[] = [];
  const helper = { call: async (_run: unknown, _id: number, change: WindowChange) => void changes.push(change) };
  const placement = new Placement(window, helper as unknown as Helper, 1, "minimized");
  const itsOwn: SystemWindow = { id: 1, state: "normal", left: 10, top: 10, width: 1050, height: 700, focused: false };
  // What is told right after the start is still on the way.
  await expect
    .poll(async () => {
      await placement.reported(itsOwn);
      return changes;
    })
    .toEqual([{ left: 100, top: 80, width: 440, height: 180 }]);
  expect(window.state).toMatchObject({ visible: true, mode: "normal", bounds });
});

test("a window that is larger by 10 % stays where the system has put it", async () => {
  const size = { width: 440 * 1.1, height: 181 * 1.1 };
  const window = new WindowModel({
    id: 1,
    role: "question",
    bounds: { x: 100, y: 80, ...size },
    visible: true,
    looks: { ...plainLooks, resizable: false },
    origin: "http://app.test",
    displays: () => [],
    log: () => {},
  });
  const place = vi.fn();
  window.drivenBy({ place } as unknown as WindowDriver);
  window.reported({ bounds: { x: 100, y: 80, width: 484, height: 199 } });
  window.setBounds({ height: 200 * 1.1 + 0.3 });
  window.reported({ bounds: { x: 100, y: 80, width: 484, height: 220 } });
  expect(place).toHaveBeenCalledTimes(1);
});
