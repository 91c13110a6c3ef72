import { expect, test } from "vitest";
import { coarseIndices } from "./coarse.ts";
import { JoinedBodies } from "./joined.ts";
import { SolidBuilder } from "./solids.ts";

/** A ball of 1,200 triangles. */
function ball() {
  const [rings, sides] = [25, 25];
  const [positions, indices]: [number[], number[]] = [[], []];
  for (let ring = 0; ring <= rings; ring++)
    for (let side = 0; side < sides; side++) {
      const [up, around] = [(ring / rings) * Math.PI, (side / sides) * 2 * Math.PI];
      positions.push(Math.sin(up) * Math.cos(around), Math.cos(up), Math.sin(up) * Math.sin(around));
      if (ring === rings) continue;
      const [here, next] = [ring * sides + side, ring * sides + ((side + 1) % sides)];
      indices.push(here, next, here + sides, next, next + sides, here + sides);
    }
  return { positions, normals: positions, indices };
}

test("seen from afar a round body keeps its shape with a fraction of its triangles, and a box all of them", () => {
  const whole = ball();
  const coarse = coarseIndices(whole, 0.3);
  expect(coarse.length).toBeLessThan(whole.indices.length / 4);
  const used = coarse.flatMap((index) => [0, 1, 2].map((axis) => whole.positions[index * 3 + axis]!));
  for (const axis of [0, 1, 2]) {
    const along = used.filter((_, index) => index % 3 === axis);
    expect(Math.min(...along)).toBeLessThan(-0.7);
    expect(Math.max(...along)).toBeGreaterThan(0.7);
  }
  const box = new SolidBuilder();
  box.add([{ at: [0, 0, 0], size: [1, 1, 1], colour: "#ffffff" }], { x: 0, y: 0, z: 0 });
  expect(coarseIndices(box.mesh, 0.3)).toEqual(box.mesh.indices);
});

test("joined bodies stand in their places and colours, and each can be found again", () => {
  const triangle = { positions: [0, 0, 0, 1, 0, 0, 0, 0, 1], normals: [0, 1, 0, 0, 1, 0, 0, 1, 0], indices: [0, 1, 2] };
  const quarterTurnAt = (x: number) => [0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, x, 2, 0, 1];
  const bodies = new JoinedBodies();
  bodies.add("cup", triangle, quarterTurnAt(5), [1, 0.5, 0]);
  bodies.add("bowl", { ...triangle, colors: [0.5, 0.5, 0.5, 1, 1, 1, 1, 1, 1] }, quarterTurnAt(9), [1, 0.5, 0]);
  const { positions, normals, colors, indices, spans } = bodies.join();
  expect(Array.from(positions.subarray(9))).toEqual([9, 2, 0, 9, 2, -1, 10, 2, 0]);
  expect(Array.from(normals.subarray(0, 3))).toEqual([0, 1, 0]);
  expect(Array.from(colors.subarray(8, 20))).toEqual([1, 0.5, 0, 1, 0.5, 0.25, 0, 1, 1, 0.5, 0, 1]);
  expect([...indices]).toEqual([0, 1, 2, 3, 4, 5]);
  expect([...spans]).toEqual([
    ["cup", [[0, 9]]],
    ["bowl", [[9, 18]]],
  ]);
});
