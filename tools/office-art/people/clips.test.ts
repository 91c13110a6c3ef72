import { expect, test } from "vitest";
import { length, sub, turned, type Vec } from "../kit/vector.ts";
import type { Clip } from "../kit/write.ts";
import { clips, streetClips } from "./clips.ts";
import { poseAt } from "./pose.ts";

const named = (name: string): Clip => clips.find((clip) => clip.name === name)!;
const moments = (clip: Clip, count = 40) => Array.from({ length: count }, (_, index) => poseAt(clip, (clip.seconds * index) / count));

test("no clip is taken for another one, and each that repeats ends as it begins", () => {
  const all = [...clips, ...streetClips];
  const names = all.map(({ name }) => name);
  expect(names.filter((name) => name.includes("-") || names.some((other) => other !== name && other.endsWith(name)))).toEqual([]);
  const jumps = [...clips, ...streetClips.filter(({ name }) => /Lying|Zombie/.test(name))].filter(({ turns, hips }) =>
    Math.abs(hips[0]! - hips.at(-1)!) > 0.05 || [...turns.values()].some((steps) => 1 - Math.abs(steps[0]!.reduce((sum, value, part) => sum + value * steps.at(-1)![part]!, 0)) > 1e-4));
  expect(jumps.map(({ name }) => name)).toEqual([]);
});

test("feet that stand stay where they are", () => {
  const still = clips.filter(({ name }) => !/Walking|Running|Jog|Jumps|Window Gaze/.test(name));
  const slides = still.flatMap((clip) =>
    ["LeftToeBase", "RightToeBase"].flatMap((toe) => {
      const places = moments(clip).map((pose) => pose.get(toe)!.at);
      const far = Math.max(...places.map((place) => length(sub(place, places[0]!))));
      return far > 0.4 ? [`${clip.name}: ${toe} ${far.toFixed(2)} cm`] : [];
    }),
  );
  expect(slides).toEqual([]);
  // The ground passes below a walker at 1.25 m a second.
  const walked = moments(named("Walking"), 100).map((pose) => pose.get("LeftToeBase")!.at);
  const onGround = walked.flatMap(([, y, z], index) => (index && y < 2.7 && walked[index - 1]![1] < 2.7 ? [(walked[index - 1]![2] - z) * 100] : []));
  expect(Math.max(...onGround.map((speed) => Math.abs(speed - 125)))).toBeLessThan(8);
});

test("hands lie on what the scene puts into them", () => {
  const tip = (pose: ReturnType<typeof poseAt>, side: string, finger: string): Vec => pose.get(`${side}Hand${finger}3`)!.at;
  // The keyboard is 78 cm high, half a metre before the hips.
  const typing = ["Desk Typing", "Desk Fast Keys"].flatMap((name) => moments(named(name)).flatMap((pose) => ["Left", "Right"].map((side) => tip(pose, side, "Middle"))));
  expect(typing.filter(([x, y, z]) => y < 77.5 || y > 84 || z < 40 || z > 60 || Math.abs(x) > 24)).toEqual([]);
  for (const pose of moments(named("Barbell Lift"))) {
    const [left, right] = ["Left", "Right"].map((side) => pose.get(`${side}HandMiddle1`)!.at) as [Vec, Vec];
    expect(Math.abs(left[1] - right[1]) + Math.abs(left[2] - right[2])).toBeLessThan(1);
  }
  // A cup's axis runs along the hand's z.
  const tilts = moments(named("Coffee Sip")).map((pose) => turned([0, 0, 1], pose.get("LeftHand")!.turn)[1]);
  expect(Math.min(...tilts)).toBeGreaterThan(0.8);
});
