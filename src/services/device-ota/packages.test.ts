import { expect, test } from "vitest";
import {
  componentErrorKind,
  localeCandidates,
  localized,
  normalizeAIModelSnapshot,
  normalizeComponentSnapshot,
  normalizeUpdate,
  shouldAcceptAIModelUpdateSnapshot,
} from "./packages.ts";

const summary = { current_version: "1", latest_version: "2", update_available: true };

test("both forms of the models' answer are read, and a broken whole is refused", () => {
  const update = { state: "Running", busy: true, percent: 40, target_model_ids: ["a", "b", "a", ""] };
  const read = normalizeAIModelSnapshot({ ...summary, update });
  expect([read.version, read.updateAvailable, read.models, read.update.targetModelIds]).toEqual([
    "2",
    true,
    [],
    ["a", "b"],
  ]);
  const catalogue = normalizeAIModelSnapshot({
    models: [{ id: "a", size: -1 }, { name: {} }, 7],
    update: { percent: 50.5 },
  });
  expect([catalogue.models.map(({ id, size }) => [id, size]), catalogue.update.percent]).toEqual([[["a", 0]], null]);
  const broken = [7, { ...summary, update_available: "true" }, { ...summary, update: { ...update, percent: 101 } }];
  for (const answer of broken) expect(() => normalizeAIModelSnapshot(answer)).toThrow();
  expect(() => normalizeComponentSnapshot({ components: {} })).toThrow("components must be an array");
});

const op = (id: string, revision: number, more: object = {}) =>
  normalizeUpdate({ operation_id: id, revision, state: "running", ...more });
const idle = (updated_at: number, revision: number) => normalizeUpdate({ state: "idle", updated_at, revision });
const done = op("1", 9, { state: "completed", updated_at: 100 });

test.each([
  [op("1", 4), op("1", 4), true],
  [op("1", 4), op("1", 3), false],
  [done, idle(101, 0), true],
  [done, idle(100, 0), false],
  [done, idle(100, 9), true],
  [op("1", 9, { updated_at: 100 }), idle(100, 9), false],
  [op("1", 1), normalizeUpdate({ state: "failed", updated_at: 9 }), false],
  [op("1", 1), op("2", 2), true],
  [op("1", 2), op("2", 1), false],
])("of %j and %j the second one counts: %s", (current, incoming, counts) =>
  expect(shouldAcceptAIModelUpdateSnapshot(current, incoming)).toBe(counts),
);

test("words and failures are found whatever they are called", () => {
  expect(localeCandidates("zh-Hant-HK")).toEqual(["zh_hant_hk", "zh_tw", "zh", "en_us", "en", "zh_cn"]);
  expect(localized({ "zh-CN": "a", zh_cn: "b", "": "c", de: "" })).toEqual({ zh_cn: "b" });
  expect([" Device_Busy ", "insufficient_ram", "checksum_mismatch", ""].map(componentErrorKind)).toEqual([
    "busy",
    "memory",
    "integrity",
    "generic",
  ]);
});
