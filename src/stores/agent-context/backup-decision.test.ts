import { expect, test } from "vitest";
import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import type { ContextImportSource } from "#shared/context-import.ts";
import { type BackupInput, evaluateAutoBackup, settleAutoBackupSource } from "./backup-decision.ts";

const NOW = 10_000_000_000;
const source = (id: string, change: object = {}) =>
  ({ source_id: id, status: "ok", last_status: "completed", last_import_at: 1000, ...change }) as ContextImportSource;
const run = (change: object) =>
  ({
    importId: "i",
    sourceId: "b",
    deviceSn: "D",
    status: "completed",
    updatedAt: 1,
    ...change,
  }) as AgentContextImportSnapshot;
const entry = (change: object = {}) => ({
  sourceId: "b",
  deviceSn: "D",
  lastAttemptAt: null,
  lastBackupAt: null,
  consecutiveFailures: 0,
  pendingImportId: null,
  ...change,
});
const input = (change: Partial<BackupInput> = {}): BackupInput => ({
  enabled: true,
  deviceSn: "D",
  consentGranted: true,
  imports: [],
  wizardOpen: false,
  sources: [source("b"), source("other")],
  localSourceIds: { codex: "b", claude_code: "a" },
  agentEnabled: {},
  states: [],
  now: NOW,
  ...change,
});
const decided = (change: Partial<BackupInput>) => {
  const decision = evaluateAutoBackup(input(change));
  if (decision.kind === "run") return `run ${decision.candidate.sourceId}`;
  return [decision.reason, ...decision.sources.map(({ reason }) => reason)].join(" ");
};

test.each<[string, Partial<BackupInput>]>([
  ["run b", {}],
  ["run a", { sources: [source("b"), source("a")] }],
  ["disabled", { enabled: false }],
  ["not_connected", { deviceSn: null }],
  ["no_consent", { consentGranted: false }],
  ["import_active", { imports: [run({ status: "scanning", deviceSn: "X" })] }],
  ["wizard_open", { wizardOpen: true }],
  ["no_source", { sources: [source("other")] }],
  ["no_source", { agentEnabled: { codex: false } }],
  ["sources_blocked source_missing", { sources: [source("b", { status: "missing" })] }],
  ["sources_blocked never_imported", { sources: [source("b", { last_import_at: 0 })] }],
  ["sources_blocked awaiting_confirm", { imports: [run({ status: "awaiting_confirm" })] }],
  ["sources_blocked needs_attention", { imports: [run({ status: "interrupted" })] }],
  ["sources_blocked server_running", { sources: [source("b", { last_status: "running" })] }],
  ["sources_blocked pending", { states: [entry({ pendingImportId: "x" })] }],
  ["sources_blocked paused", { states: [entry({ consecutiveFailures: 3 })] }],
  ["sources_blocked cooldown", { states: [entry({ lastAttemptAt: NOW - 599_999 })] }],
  // Noted before a clock was set back.
  ["run b", { states: [entry({ lastAttemptAt: NOW + 3_600_000 })] }],
  ["run b", { sources: [source("b", { last_import_at: NOW / 1000 + 3600 })] }],
  // The user has removed it from this device.
  ["sources_blocked source_removed", { sources: [], states: [entry({ lastBackupAt: 1, removedAt: 5 })] }],
  ["run b", { sources: [], states: [entry({ deviceSn: "E", lastBackupAt: 1 })] }],
])("it is decided: %s", (expected, change) => expect(decided(change)).toBe(expected));

test("the book of a source follows the end of its run", () => {
  const pending = entry({ pendingImportId: "i", consecutiveFailures: 2, ownerSub: "me" });
  const after = (change: object) => settleAutoBackupSource(pending, [run(change)], NOW);
  expect(after({ finishedAt: 7 })).toMatchObject({ pendingImportId: null, consecutiveFailures: 0, lastBackupAt: 7 });
  expect(after({ status: "failed" })).toMatchObject({ pendingImportId: null, consecutiveFailures: 3 });
  expect(after({ status: "cancelled" })).toMatchObject({ pendingImportId: null, consecutiveFailures: 2 });
  expect(after({ status: "interrupted", error: { code: "DEVICE_SWITCHED" } })).toBe(pending);
  expect(settleAutoBackupSource(pending, [], NOW)).toMatchObject({ pendingImportId: null, consecutiveFailures: 2 });
  const paused = entry({ consecutiveFailures: 3, lastAttemptAt: 5 });
  expect(settleAutoBackupSource(paused, [run({ finishedAt: 6 })], NOW).consecutiveFailures).toBe(0);
  expect(settleAutoBackupSource(paused, [run({ finishedAt: 4 })], NOW)).toBe(paused);
});
