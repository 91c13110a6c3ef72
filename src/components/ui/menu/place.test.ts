import { expect, test } from "vitest";
import { placeMenu, type Scene } from "./place.ts";

const scene: Scene = {
  trigger: { left: 100, top: 100, width: 80, height: 32 },
  menu: { width: 200, height: 150 },
  window: { width: 1000, height: 600 },
  placement: "bottomLeft",
  sideOffset: 4,
  autoFlip: false,
};
const low = { left: 100, top: 500, width: 80, height: 32 };

test.each<[string, Partial<Scene>, { side: string; left: number; top: number }]>([
  ["below, left edges in line", {}, { side: "bottom", left: 100, top: 136 }],
  ["below, right edges in line", { placement: "bottomRight", trigger: low }, { side: "bottom", left: 8, top: 442 }],
  ["beside", { placement: "rightStart" }, { side: "right", left: 188, top: 100 }],
  ["no room below, more above", { trigger: low, autoFlip: true }, { side: "top", left: 100, top: 346 }],
  ["no room below, pushed up", { trigger: low }, { side: "bottom", left: 100, top: 442 }],
  ["no room above, more below", { placement: "topLeft", autoFlip: true }, { side: "bottom", left: 100, top: 136 }],
  [
    "no room on either side, less above",
    { autoFlip: true, menu: { width: 200, height: 580 } },
    { side: "bottom", left: 100, top: 12 },
  ],
  ["wider than the window", { menu: { width: 1100, height: 50 } }, { side: "bottom", left: -108, top: 136 }],
])("%s", (_, change, place) => {
  expect(placeMenu({ ...scene, ...change })).toEqual(place);
});
