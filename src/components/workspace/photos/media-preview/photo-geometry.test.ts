import { expect, test } from "vitest";
import { computeOcrBlocks } from "./ocr-blocks.ts";
import { clampPan, personFocusLayout, photoPreviewGeometry } from "./photo-geometry.ts";

const wide = { width: 4000, height: 3000 };
const view = { width: 1000, height: 800 };

test("a picture fills the view, turned or not, and its map is small", () => {
  expect(photoPreviewGeometry(wide, view, 90, 1)).toMatchObject({ width: 600, height: 800, fitted: { width: 800 } });
  expect(photoPreviewGeometry(wide, view, 90, 1)?.navigator.width).toBeCloseTo(90);
  expect(photoPreviewGeometry({ width: 100, height: 80 }, view, 180, 2)).toMatchObject({
    width: 2000,
    height: 1600,
    visibleWidth: 0.5,
    visibleHeight: 0.5,
  });
  expect(photoPreviewGeometry(wide, { width: 900, height: 60 }, 0, 1)?.navigator.width).toBe(0);
  expect(photoPreviewGeometry({ width: 0, height: 1 }, view, 0, 1)).toBeUndefined();
});

test("a zoomed picture is never lost from view", () => {
  expect(clampPan({ x: 9999, y: -9999 }, { width: 2000, height: 900 }, view)).toEqual({ x: 500, y: -50 });
});

test("the zoom to people brings all of them into the middle, as far as the picture reaches", () => {
  expect(personFocusLayout([[0, 0, 1, 1]], { width: 10, height: 8 }, view)).toMatchObject({ scale: 1, x: 0, y: 0 });
  const focus = personFocusLayout(
    [
      [0.4, 0.4, 0.5, 0.5],
      [0.5, 0.5, 0.6, 0.6],
      [2, 0, 3, 1],
    ],
    { width: 10, height: 8 },
    view,
  );
  expect(focus?.scale).toBeCloseTo(1 / 0.36);
  expect([focus?.x, focus?.rects.length]).toEqual([0, 2]);
  expect(personFocusLayout([[0, 0, 0.1, 0.1]], { width: 10, height: 8 }, view)?.x).toBeCloseTo(
    (1000 * (1 / 0.18) - 1000) / 2,
  );
  expect(personFocusLayout([], wide, view)).toBeUndefined();
});

test("recognised lines lie on their words", () => {
  const box = (...points: number[][]) => ({ text: " Hello ", box_ratio: points });
  const square = { width: 800, height: 800 };
  const lines = [
    box([0.25, 0.5], [0.75, 0.5], [0.75, 0.625], [0.25, 0.625]),
    box([0, 0.5], [1, 0.5], [1, 0.5], [0, 0.5]),
    box([0, 0], [1, 1], [0, 1]),
    { ...box([0, 0], [1, 0], [1, 1], [0, 1]), text: " " },
  ];
  expect(computeOcrBlocks(lines, { natural: wide, container: square })).toEqual([
    { key: "0:Hello", text: "Hello", left: 200, top: 400, width: 400, height: 75 },
  ]);
  expect(computeOcrBlocks(lines, { natural: undefined, container: square })).toEqual([]);
});
