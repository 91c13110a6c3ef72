import { expect, test } from "vitest";
import {
  type AppGuide,
  decideAppGuideAction,
  type GuideRecord,
  handledAppGuideRecord,
  mergeReportedMissing,
  normalizeAppGuide,
} from "./guide.ts";

const guide = (states: Record<string, string>, state = "", reported: string[] = [], origin = "store") =>
  normalizeAppGuide({
    app: { name: "bikes", display_name: "Bikes", instance: " bikes@1 ", origin },
    connectors: Object.entries(states).map(([id, now]) => ({ id, state: now })),
    guide: { state, reported_missing: reported },
  }) as AppGuide;

test("what can't be understood is no guide, and what is unknown counts as nothing", () => {
  expect(normalizeAppGuide({ app: { instance: " " }, guide: {} })).toBeUndefined();
  expect(normalizeAppGuide({ app: { instance: "x" } })).toBeUndefined();
  const read = normalizeAppGuide({
    app: { instance: "x" },
    connectors: [
      { id: "a", state: "odd", request: { kind: "channel", targets: [" "] } },
      { id: "a", label: "Again", state: "connected" },
      { id: " b ", label: " Bee ", state: "missing", request: { kind: "connector", targets: ["Git", "git "] } },
    ],
    guide: { state: "later", reported_missing: ["a", " a", 7] },
  });
  expect(read).toMatchObject({
    connectors: [
      { id: "a", label: "a", state: "unavailable" },
      { id: "b", label: "Bee", state: "missing", request: { kind: "connector", targets: ["git"] } },
    ],
    record: { state: "", reportedMissing: ["a"] },
  });
});

test.each([
  ["first", guide({ a: "missing" }), false, { kind: "intro", missing: ["a"] }],
  ["after one that didn't arrive", guide({}, "seen"), false, { kind: "intro", missing: [] }],
  ["never for other apps", guide({ a: "missing" }, "", [], "agent"), true, undefined],
  ["a new gap", guide({ a: "missing", b: "missing" }, "introduced", ["a"]), false, { kind: "recheck", ids: ["b"] }],
  ["a gap that is told", guide({ a: "missing" }, "introduced", ["a"]), true, undefined],
  ["a closed gap", guide({ a: "connected" }, "introduced", ["a"]), true, { kind: "connected", labels: ["a"] }],
  ["a closed gap that nobody sees", guide({ a: "connected" }, "introduced", ["a"]), false, undefined],
] as const)("the agent speaks: %s", (_, of, isOpen, action) => {
  const decided = decideAppGuideAction(of, isOpen);
  if (action) expect(decided).toMatchObject(action);
  else expect(decided).toBeUndefined();
});

test("what was told is remembered until it is there", () => {
  expect(mergeReportedMissing(guide({ a: "connected", c: "missing" }, "introduced", ["b", "a"]), ["c"])).toEqual([
    "b",
    "c",
  ]);
  const failed = guide({ a: "missing" });
  const handled = handledAppGuideRecord(failed, { kind: "intro", missing: ["a"] }) as GuideRecord;
  expect(handled).toEqual({ state: "seen", reportedMissing: [] });
  expect(handledAppGuideRecord({ ...failed, record: handled }, { kind: "intro", missing: ["a"] })).toBeUndefined();
});
