import { NullEngine } from "@babylonjs/core/Engines/nullEngine.js";
import { Scene } from "@babylonjs/core/scene.js";
import { expect, test } from "vitest";
import { officeRoomLayout } from "../../domain/room-layout.ts";
import { officeRenderBudget, officeRenderTier } from "../../performance/render-budget.ts";
import {
  overviewCameraPose,
  overviewCameraZoom,
  townBidirectionalCameraTargetBounds,
  townCameraPoseFromPosition,
  townCameraRadiusLimits,
  townCameraTargetBounds,
  townCameraTransitionFrame,
  townScreenPoint,
  townViewportAwareCameraTargetBounds,
} from "./camera/pose.ts";
import { TownCamera } from "./camera/town-camera.ts";
import { Effort, frameInterval } from "./frames.ts";
import { clipFor } from "./people/motions.ts";
import { planLawn } from "./plan/ground.ts";
import { SolidBuilder } from "./plan/solids.ts";
import { PoseMixer, type PoseBone, type PoseClip } from "./people/poses.ts";
import { dueForPose } from "./people/sampling.ts";

const room = officeRoomLayout(6);
const overview = overviewCameraPose(room, 964, 784);

test("frames are drawn only when there is something new, and seldom for nobody", () => {
  const still = { isDragging: false, isAlive: false, hasChanged: false, hasFocus: true, isHidden: false, cost: 8 };
  expect([
    frameInterval(still),
    frameInterval({ ...still, isDragging: true }),
    Math.round(frameInterval({ ...still, isAlive: true })),
    frameInterval({ ...still, isAlive: true, hasFocus: false }),
    frameInterval({ ...still, isDragging: true, hasFocus: false }),
    frameInterval({ ...still, isDragging: true, isHidden: true }),
    frameInterval({ ...still, isDragging: true, cost: 200 }),
  ]).toEqual([Infinity, 0, 33, 100, 100, Infinity, 600]);
  expect([-1, 5, 6, 15, 16, 50, 51].map(officeRenderTier)).toEqual([
    "quality",
    "quality",
    "balanced",
    "balanced",
    "crowd",
    "crowd",
    "massive",
  ]);
  const seen = { residentCount: 100, darkMode: true, cameraInteracting: true, reducedMotion: true, hidden: false };
  expect(officeRenderBudget(seen)).toMatchObject({ renderScale: 0.65, farAnimationFps: 1, renderPaused: false });
  expect(officeRenderBudget({ ...seen, hidden: true })).toMatchObject({ renderPaused: true, nearAnimationFps: 0 });
});

test("a computer that was slow for a while gets the whole picture back, and one that stays slow is seldom asked", () => {
  const effort = new Effort();
  let now = 0;
  /** How often it changed its mind in so many seconds, when a frame takes so long in full, and so long without all. */
  const changes = (seconds: number, full: number, eased: number) => {
    let count = 0;
    for (const end = now + seconds * 1000; now < end; now += 100)
      count += Number(effort.learn(effort.isFull ? full : eased, now));
    return count;
  };
  expect([changes(60, 12, 12), effort.isFull]).toEqual([0, true]);
  expect([changes(5, 400, 30), effort.isFull]).toEqual([1, false]);
  expect([changes(20, 12, 12), effort.isFull]).toEqual([1, true]);
  // No graphics card: what can't be drawn quickly isn't tried at all; what nearly can, less and less often.
  expect([changes(600, 400, 200), effort.isFull]).toEqual([1, false]);
  expect(changes(3600, 400, 30)).toBeLessThan(20);
});

test("the wheel brings nearer what lies under the pointer", () => {
  const canvas = { clientWidth: 964, clientHeight: 784 } as HTMLCanvasElement;
  const camera = new TownCamera(new Scene(new NullEngine()), canvas, room);
  const before = camera.sightAt(620, 300).floor;
  camera.zoom(-0.4, { x: 620, y: 300 });
  const { floor } = camera.sightAt(620, 300);
  expect([floor.x, floor.z].map((value) => value.toFixed(3))).toEqual(
    [before.x, before.z].map((value) => value.toFixed(3)),
  );

  // The scene after this one begins where it stood; nobody has to find their place anew.
  const next = new TownCamera(new Scene(new NullEngine()), canvas, room, camera.view);
  expect(next.sightAt(620, 300)).toEqual(camera.sightAt(620, 300));
  next.command("reset", 0);
  expect(next.view).toBeUndefined();
});

test("whom one looks at is seen where nothing lies over them, and moves there when a window opens", () => {
  const place = { x: 4, y: 0, z: -3 };
  const canvas = { clientWidth: 964, clientHeight: 684 } as HTMLCanvasElement;
  const camera = new TownCamera(new Scene(new NullEngine()), canvas, room);
  camera.isReduced = true;
  const seen = () => {
    camera.step(1000);
    const { x, y } = camera.project({ ...place, y: 0.9 });
    return [Math.round(x), Math.round(y)];
  };
  camera.focus(() => place, 0);
  // Looking at somebody who sits there costs no more than looking at the office.
  expect([seen(), camera.isFollowing, camera.isMoving]).toEqual([[482, 342], true, false]);
  camera.setFreeSpot({ x: 300, y: 500 }, 0);
  expect(seen()).toEqual([300, 500]);
});

test("who walks while the camera comes to them is in the middle when it has come, and stays there", () => {
  const canvas = { clientWidth: 964, clientHeight: 684 } as HTMLCanvasElement;
  const camera = new TownCamera(new Scene(new NullEngine()), canvas, room);
  let now = 0;
  const place = () => ({ x: now / 800, y: 0, z: 0 });
  camera.focus(place, now);
  const seen: number[] = [];
  for (; now < 1500; now += 33) {
    camera.step(now);
    if (!camera.isMoving) seen.push(Math.round(camera.project(place()).x));
  }
  expect(seen.length).toBeGreaterThan(20);
  expect(new Set(seen)).toEqual(new Set([482]));
});

test("in every window the whole room is in the opening picture, and one can go both ways from there", () => {
  const corner = (x: number, z: number) => ({ x: (x * room.roomWidth) / 2, y: 0, z: (z * room.roomDepth) / 2 });
  for (const [width, height] of [
    [700, 640],
    [964, 784],
    [2500, 1300],
  ] as const) {
    const zoom = overviewCameraZoom(room, width, height);
    const overview = overviewCameraPose(room, width, height);
    const corners = [corner(-1, -1), corner(1, -1), corner(-1, 1), corner(1, 1)];
    const seen = corners.map((point) => townScreenPoint(point, overview, zoom, width, height));
    const outside = seen.filter(({ x, y }) => x < 0 || x > width || y < 0 || y > height);
    expect({ width, outside }).toEqual({ width, outside: [] });
    const authored = townCameraTargetBounds(room);
    const half = { halfWidth: width / zoom / 2, halfHeight: height / zoom / 2 };
    const viewport = townViewportAwareCameraTargetBounds(overview, half, authored);
    const { minX, maxX, minZ, maxZ } = townBidirectionalCameraTargetBounds(viewport, authored, overview.target);
    const [x, , z] = overview.target;
    expect([minX < x - 1, maxX > x + 1, minZ < z - 1, maxZ > z + 1]).toEqual([true, true, true, true]);
    const { minimum, maximum } = townCameraRadiusLimits(room, overview.radius, width, height);
    expect(minimum <= overview.radius && overview.radius <= maximum).toBe(true);
  }
});

test("whoever furnishes sees the whole room beside the furniture, unless they have chosen another view", () => {
  for (const [clientWidth, clientHeight] of [
    [708, 684],
    [964, 784],
  ]) {
    const canvas = { clientWidth, clientHeight } as HTMLCanvasElement;
    const camera = new TownCamera(new Scene(new NullEngine()), canvas, room);
    const corners = [-1, 1].flatMap((x) =>
      [-1, 1].map((z) => camera.project({ x: (x * room.roomWidth) / 2, y: 0, z: (z * room.roomDepth) / 2 })),
    );
    const before = corners[0]!.y;
    camera.setFurnishing(true, 0);
    camera.step(1000);
    const up = before - camera.project({ x: -room.roomWidth / 2, y: 0, z: -room.roomDepth / 2 }).y;
    const seen = corners.map(({ y }) => y - up);
    expect([Math.min(...seen) > 40, Math.max(...seen) < clientHeight! - 200]).toEqual([true, true]);
    camera.command("zoom-in", 1000);
    const { view } = camera;
    camera.setFurnishing(false, 1000);
    expect(camera.view).toBe(view);
    camera.command("reset", 1000);
    expect(camera.project({ x: -room.roomWidth / 2, y: 0, z: -room.roomDepth / 2 }).y).toBeCloseTo(before);
  }
});

test("wherever somebody goes with the camera, in whatever window, the town never ends", () => {
  for (const team of [6, 120])
    for (const [clientWidth, clientHeight] of [
      [300, 1000],
      [964, 784],
      [2500, 700],
    ] as const) {
      const town = officeRoomLayout(team);
      const lawn = new SolidBuilder();
      planLawn(lawn, town);
      const [left, right, rear, front] = [0, 2].flatMap((axis) => {
        const all = lawn.mesh.positions.filter((_, index) => index % 3 === axis);
        return [Math.min(...all), Math.max(...all)];
      }) as [number, number, number, number];
      const canvas = { clientWidth, clientHeight };
      const camera = new TownCamera(new Scene(new NullEngine()), canvas as HTMLCanvasElement, town);
      const isWhole = () =>
        [0, clientWidth].every((x) =>
          [0, clientHeight].every((y) => {
            const { floor, towards } = camera.sightAt(x, y);
            const eye = camera.camera.target;
            const near = (floor.x - eye.x) * towards.x - eye.y * towards.y + (floor.z - eye.z) * towards.z;
            const isLawn = floor.x > left && floor.x < right && floor.z > rear && floor.z < front;
            return isLawn && near < camera.camera.radius;
          }),
        );
      const ways: [string, () => void][] = [
        ["out", () => camera.zoom(1)],
        ["down", () => camera.orbit(0, -500)],
        ...[-1, 1].flatMap((side): [string, () => void][] => [
          ["turned", () => camera.orbit(side * 900, 0)],
          ["aside", () => camera.pan(side * 9000, 0)],
          ["along", () => camera.pan(0, side * 9000)],
        ]),
      ];
      const ends = ways.flatMap(([name, go]) => {
        go();
        return isWhole() ? [] : [name];
      });
      expect([team, clientWidth, ends]).toEqual([team, clientWidth, []]);
    }
});

test("the camera turns the short way and ends where it was sent", () => {
  const from = { ...overview, alpha: 3 };
  const to = { ...overview, alpha: -3, radius: 13 };
  const move = { from, to, startedAt: 0, durationMs: 100 };
  const half = townCameraTransitionFrame(move, 50);
  expect([Math.abs(half.pose.alpha) > 3, half.complete]).toEqual([true, false]);
  expect(townCameraTransitionFrame(move, 100)).toMatchObject({ complete: true, pose: { radius: 13 } });
  expect(townCameraPoseFromPosition([1, 1, 1], [1, 1, 1])).toMatchObject({
    radius: 0.001,
    alpha: 0,
    beta: Math.PI / 2,
  });
});

test("hands show how a turn stands, and nobody works while walking", () => {
  const at = { activity: "desk", state: "tool", isWalking: false, isThere: true, seconds: 0, phase: 0 } as const;
  expect([
    clipFor(at),
    clipFor({ ...at, isWalking: true }),
    clipFor({ ...at, isThere: false }),
    clipFor({ ...at, activity: "unheard" }),
  ]).toEqual(["Desk Fast Keys", "Walking", "Standing", "Standing"]);
  const workout = [0, 13, 25, 37, 49].map((seconds) => clipFor({ ...at, activity: "workout", seconds }));
  expect(workout).toEqual(["Squats", "Star Jumps", "Stretching", "Push Ups", "Squats"]);
});

test("between two clips a pose goes the short way, and children follow their parents", () => {
  const bones: PoseBone[] = [
    { name: "Hips", parent: -1, place: [0, 1, 0], inverse: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, -1, 0, 1] },
    { name: "Spine", parent: 0, place: [0, 1, 0], inverse: [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, -2, 0, 1] },
  ];
  const still = (name: string, turn: number, sign = 1): PoseClip => ({
    name,
    frames: 1,
    rotations: Float32Array.from(
      [0, 0, Math.sin(turn / 2), Math.cos(turn / 2), 0, 0, 0, 1].map((value) => value * sign),
    ),
    hips: Float32Array.from([0, 1, 0]),
  });
  const mixer = new PoseMixer(bones);
  const out = new Float32Array(32);
  const spineAt = (weight: number) => {
    mixer.write(still("a", 0), 0, still("b", Math.PI / 2, -1), 0, weight, out, 0);
    return mixer.boneAt(1).map((value) => Number(value.toFixed(1)) + 0);
  };
  expect([spineAt(0), spineAt(0.5), spineAt(1)]).toEqual([
    [0, 2, 0],
    [-0.7, 1.7, 0],
    [-1, 1, 0],
  ]);
  // At rest the skin stays where it was modelled.
  spineAt(0);
  expect([...out.subarray(16)].map((value) => value + 0)).toEqual([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
});

test("who walks always moves smoothly; of the others the nearest move, far ones seldom", () => {
  const figure = (id: number, distance: number, isBusy = false, posedAt = 0) => ({ id, distance, isBusy, posedAt });
  const conditions = { residentCount: 120, darkMode: false, cameraInteracting: false, reducedMotion: false };
  const budget = officeRenderBudget({ ...conditions, hidden: false });
  const sitting = Array.from({ length: 60 }, (_, index) => figure(index, index));
  const walking = Array.from({ length: 60 }, (_, index) => figure(100 + index, 200, true));
  expect(dueForPose([...sitting, ...walking], budget, 10)).toEqual(walking);
  expect(dueForPose([figure(1, 10), figure(2, 40), figure(3, 90)], budget, 0.07).map(({ id }) => id)).toEqual([1]);
  expect(dueForPose([...sitting, figure(1, 5, true)], budget, 10)).toHaveLength(48);
  expect(dueForPose(walking, officeRenderBudget({ ...conditions, hidden: true }), 10)).toEqual([]);
});
