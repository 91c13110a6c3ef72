import { expect, test } from "vitest";
import { visibleCameraRecordings } from "./camera-recordings.ts";
import { cameraMonitoringPolicyInput, cameraSemanticMonitorPrompt, observationOf } from "./camera-watches.ts";
import {
  cameraContentRect,
  cameraZoneCalibrationMatches,
  cameraZonePointFromPress,
  cameraZonePolygonValid,
} from "./camera-zones.ts";

const pointsOf = (text: string) =>
  text.split(" ").map((pair) => {
    const [x = 0, y = 0] = pair.split(",").map(Number);
    return { x, y };
  });

test.each([
  ["0,0 1,0 1,1 0,1", true, "the whole picture"],
  ["0,0 0.5,0 1,0 1,1", true, "a corner on a straight line"],
  ["0,0 1,1 1,0 0,1", false, "lines that cross"],
  ["0,0 0.5,0 1,0", false, "nothing enclosed"],
  ["0,0 1,0 0.5,0 0.5,1", false, "a way back on itself"],
  ["0,0 1,0 1,1 0.5,0 0,1", false, "a corner on another line"],
  ["0,0 0,0 1,0 1,1", false, "a corner twice"],
  ["0,0 1.0001,0 1,1", false, "a place beside the picture"],
  ["0,0 1,0", false, "too few corners"],
  [
    Array.from({ length: 17 }, (_, at) => `${0.5 + Math.cos(at) / 3},${0.5 + Math.sin(at) / 3}`).join(" "),
    false,
    "too many",
  ],
])("the zone %s: %s, %s", (text, isValid) => {
  expect(cameraZonePolygonValid(pointsOf(text))).toBe(isValid);
});

test("a press counts where the picture really lies", () => {
  const [picture, box] = [
    { width: 1920, height: 1080 },
    { width: 400, height: 300 },
  ];
  expect(cameraContentRect(picture, box)).toEqual({ x: 0, y: 37.5, width: 400, height: 225 });
  expect(cameraZonePointFromPress({ x: 200, y: 150 }, picture, box)).toEqual({ x: 0.5, y: 0.5 });
  expect(cameraZonePointFromPress({ x: 200, y: 20 }, picture, box)).toBeUndefined();
  expect(cameraContentRect({ width: 0, height: 1 }, box)).toBeUndefined();
  expect(cameraContentRect(picture, { width: 400, height: Number.NaN })).toBeUndefined();
});

test("a zone is kept only when the device has the very same", () => {
  const sent = { source_revision: 3, polygon: pointsOf("0,0 1,0 1,1"), reference_image: "data:" };
  const kept = { source_revision: 3, polygon: pointsOf("0,0 1,0 1,1"), reference_path: "/zone.jpg" };
  const compared = [
    [sent, kept],
    [sent, { ...kept, reference_path: "  " }],
    [sent, { ...kept, source_revision: 4 }],
    [sent, { ...kept, polygon: pointsOf("1,0 0,0 1,1") }],
    [sent, undefined],
    [undefined, kept],
    [undefined, undefined],
  ] as const;
  expect(compared.map(([one, other]) => cameraZoneCalibrationMatches(one, other))).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
    true,
  ]);
});

const row = (change: object = {}) => ({ camera_id: "c", session_id: "s", state: "recording", revision: 0, ...change });
test.each([
  ["one that runs", [row()], ["s"]],
  [
    "one that waits for its user, and one that has ended",
    [row({ state: "awaiting_confirmation" }), row({ session_id: "t", state: "stopped" })],
    [],
  ],
  ["no list", { recordings: [] }, undefined],
  ["one session twice", [row(), row()], undefined],
  ["a revision that is none", [row({ revision: 1.5 })], undefined],
  ["a row that is none", [row(), []], undefined],
])("what records, told by %s", (_, snapshot, sessions) => {
  expect(visibleCameraRecordings(snapshot)?.map(({ session_id }) => session_id)).toEqual(sessions);
});

test("an update sends the watch as the device has it, with the changes", () => {
  const policy = { policy_id: "p", agent_id: "a", enabled: false, predicate: "appears", visual_reference_id: "" };
  const sent = cameraMonitoringPolicyInput(policy, { enabled: true, background_vision_consent: true });
  expect(sent).toMatchObject({ agent_id: "a", enabled: true, predicate: "appears", background_vision_consent: true });
  expect(["visual_reference_id", "policy_id", "zone_calibration"].filter((field) => field in sent)).toEqual([]);
  expect(cameraSemanticMonitorPrompt("p", true)).toBe(
    "Use camera-semantic-evaluation. mode: periodic_observation\npolicy_id: p",
  );
  expect(observationOf({ observation_seconds: 30 })).toEqual({ seconds: 30, hasEnded: false });
  expect(observationOf({ observation_seconds: 30, observation_end_reason: "done" })).toMatchObject({ hasEnded: true });
  expect(observationOf({ observation_seconds: "30" })).toBeUndefined();
});
