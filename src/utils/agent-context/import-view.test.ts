import { expect, test } from "vitest";
import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import {
  importErrorMessageKey,
  importProgressView,
  latestSnapshotForSource,
  parseImportErrorCode,
  scannedCount,
} from "./import-view.ts";

const one = (change: object) =>
  ({
    importId: "a",
    sourceId: "s",
    deviceSn: "D1",
    status: "importing",
    planTotal: 4,
    planBytes: 1000,
    updatedAt: 1,
    counts: { new: 1, changed: 2, conflict: 3, unchanged: 4, excluded: 9 },
    progress: { done: 1, failed: 1, skipped: 1, bytesDone: 500 },
    ...change,
  }) as AgentContextImportSnapshot;

test.each([
  ["TARGET_BUSY", "TARGET_BUSY"],
  [new Error("Error invoking x: AgentContextError: TARGET_BUSY: /a/b"), "TARGET_BUSY"],
  ["AgentContextError: A: AgentContextError: B: c", "B"],
  ["target", "UNKNOWN"],
  ["NOT-THIS", "UNKNOWN"],
  [new Error(""), "UNKNOWN"],
  [7, "UNKNOWN"],
])("the code of %s is %s", (error, code) => expect(parseImportErrorCode(error)).toBe(code));

test("an import is told by its bytes, then by its files, and never goes beyond its end", () => {
  const percent = (change: object) => importProgressView(one(change)).percent;
  expect([
    percent({}),
    percent({ progress: { done: 0, failed: 0, skipped: 0, bytesDone: 1500 } }),
    percent({ planBytes: 0 }),
    percent({ planBytes: 0, planTotal: 0, status: "completed" }),
    percent({ planBytes: 0, planTotal: 0, status: "failed" }),
  ]).toEqual([50, 100, 75, 100, 0]);
  expect([scannedCount(null), scannedCount(one({})), scannedCount(one({ scannedFiles: 12 }))]).toEqual([0, 10, 12]);
  expect([importErrorMessageKey("NETWORK_ERROR"), importErrorMessageKey("toString")]).toEqual([
    "contextImport.error.notConnected",
    "contextImport.error.generic",
  ]);
});

test("of a source's imports to a device the running one counts, then the latest", () => {
  const old = one({ importId: "old", status: "importing", updatedAt: 1 });
  const ended = one({ importId: "ended", status: "completed", updatedAt: 5 });
  const elsewhere = one({ importId: "elsewhere", deviceSn: "D2", updatedAt: 9 });
  expect(latestSnapshotForSource([ended, old, elsewhere], "s", "d1")).toBe(old);
  expect(latestSnapshotForSource([one({ ...ended, updatedAt: 2 }), ended], "s", "D1")).toBe(ended);
  expect(latestSnapshotForSource([old], "s", null)).toBeNull();
});
