import { expect, onTestFinished, test, vi } from "vitest";
import type { AgentContextImportSnapshot } from "#shared/agent-context.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { removeExcluded, setExcludedProjects } from "./footprints.ts";
import { startAgentContextAutoBackup } from "./start.ts";
import { now, set, setWizard, useAgentContextImportStore } from "./state.ts";
import { syncNow } from "./sync.ts";
import { closeWizard, cutImportOf, openWizard } from "./wizard.ts";

const importOf = (deviceSn: string, change: object) =>
  ({
    importId: "i",
    agent: "codex",
    sourceId: "s",
    deviceSn,
    status: "importing",
    createdAt: 1,
    updatedAt: 1,
    counts: {},
    ...change,
  }) as AgentContextImportSnapshot;

/** The page of a connected device, whose host plays its part in imports by hand. */
async function followed(imports: (deviceSn: string) => AgentContextImportSnapshot[] = () => []) {
  const { device, asked: reached } = await connectedPage();
  const { result } = useConnectionStore.getState();
  const asked: unknown[] = [];
  const changed: string[] = [];
  const hear: Partial<Record<"changed" | "activity", ((told: never) => void) | undefined>> = {};
  const ended = Promise.withResolvers<AgentContextImportSnapshot>();
  const agentContext = {
    list: async () => ({ imports: imports(device.sn), sources: [] }),
    probe: async () => ({ deviceName: "Laptop", osUser: "ann", agents: [{ agent: "codex", state: "ready" }] }),
    detect: async () => ({ agents: [] }),
    getAutoBackup: async () => ({ enabled: true, sources: [], localSourceIds: {}, legacySourceIds: {} }),
    getSyncSettings: async () => ({ connected: { codex: true }, removals: [], excludedProjects: [] }),
    onChanged: (listener: typeof hear.changed) => void (hear.changed = listener),
    onActivity: (listener: typeof hear.activity) => void (hear.activity = listener),
    takeActivity: async () => ({ paths: changed.splice(0), overflow: false }),
    suspend: async (importId: string) => {
      asked.push(`suspend ${importId}`);
      return importOf(device.sn, {});
    },
    continue: async ({ importId }: { importId: string }) => {
      asked.push(`continue ${importId}`);
      return importOf(device.sn, { updatedAt: 3 });
    },
    prepare: async ({ paths }: { paths?: string[] }) => {
      asked.push(paths);
      return importOf(device.sn, { importId: "new", status: "completed" });
    },
    cancel: () => ended.promise,
    listProjectRels: async () => ({ rels: [], capped: false, folders: [] }),
    endRemoval: async () => void asked.push("end of the removal"),
  };
  globalThis.desktop = { ...globalThis.desktop, agentContext } as unknown as DesktopBridge;
  // Its regular looks never come, for they would find in the end what was missed.
  vi.useFakeTimers();
  const scope = startAgentContextAutoBackup();
  vi.useRealTimers();
  onTestFinished(() => {
    scope.end();
    set(useAgentContextImportStore.getInitialState(), true);
  });
  await until(() => now().syncSettings);
  const tell = (kind: keyof typeof hear, what: object) => hear[kind]?.(what as never);
  return { sn: device.sn, result, asked, reached, changed, tell, ended };
}

test("an import whose user is back before it has come to rest goes on", async () => {
  const { sn, result, asked, tell } = await followed((deviceSn) => [importOf(deviceSn, {})]);
  useConnectionStore.setState({ targetSn: "MVT0000000009", result: null });
  await until(() => asked.includes("suspend i"));
  set({ deviceSources: null });
  useConnectionStore.setState({ targetSn: sn, result });
  // All that follows from the connection has been done, while the import still seemed to run.
  await until(() => now().deviceSources);
  tell("changed", importOf(sn, { status: "interrupted", error: { code: "DEVICE_SWITCHED" }, updatedAt: 2 }));
  await until(() => asked.includes("continue i"));
});

test("what an agent writes while its device is away is backed up as soon as that is back", async () => {
  const { result, asked, changed, tell } = await followed();
  useConnectionStore.setState({ result: null });
  changed.push("/agent/session");
  tell("activity", { agent: "codex" });
  // Whoever asked the host for it has the answer by then.
  await new Promise(setImmediate);
  useConnectionStore.setState({ result });
  await until(() => asked.length);
  expect(asked).toEqual([["/agent/session"]]);
});

test("a backup that is switched on while its device is away begins once that is back, and on no other", async () => {
  const { result, asked } = await followed();
  useConnectionStore.setState({ result: null });
  syncNow("codex");
  expect([asked, now().failures.codex?.code]).toEqual([[], "NOT_CONNECTED"]);
  const other = { ...result!, deviceSn: "MVT0000000009" };
  set({ deviceSources: null });
  useConnectionStore.setState({ result: other });
  await new Promise(setImmediate);
  useConnectionStore.setState({ result: null });
  expect(now().failures.codex?.code).toBe("NOT_CONNECTED");
  // As after another start of the application.
  set({ failures: {} });
  useConnectionStore.setState({ result });
  await until(() => asked.length);
  expect([asked, now().failures.codex]).toEqual([[undefined], undefined]);
});

test("the end of a session leaves a running backup to the host, which lets it rest", async () => {
  const { sn } = await followed((of) => [importOf(of, {})]);
  const cancelled: string[] = [];
  Object.assign(globalThis.desktop!.agentContext!, { cancel: async (id: string) => void cancelled.push(id) });
  const pending = { deviceSn: sn, sourceId: "s", pendingImportId: "i", lastBackupAt: null, consecutiveFailures: 0 };
  set(({ autoBackup }) => ({ autoBackup: { ...autoBackup!, sources: [{ ...pending, lastAttemptAt: 1 }] } }));
  tokenStorage.clear();
  await new Promise(setImmediate);
  expect(cancelled).toEqual([]);
});

test("an interrupted import stands at its agent, and keeps nobody from another one", async () => {
  const { sn } = await followed();
  const cut = importOf(sn, { status: "interrupted" });
  set({ imports: [cut] });
  openWizard();
  expect(now().wizard).toMatchObject({ open: true, step: "intro" });
  expect([cutImportOf(now().imports, "codex"), cutImportOf(now().imports, "claude_code")]).toEqual([cut, undefined]);
});

test("whoever turns a plan down and comes back at once begins anew", async () => {
  const { sn, ended } = await followed();
  const plan = importOf(sn, { status: "awaiting_confirm" });
  set({ imports: [plan], active: plan });
  setWizard({ open: true, step: "confirm", agent: "codex" });
  closeWizard();
  openWizard();
  const isNew = { active: null, wizard: { open: true, step: "intro", agent: null } };
  expect(now()).toMatchObject(isNew);
  ended.resolve(importOf(sn, { status: "cancelled", updatedAt: 2 }));
  await until(() => now().imports.some(({ status }) => status === "cancelled"));
  expect(now()).toMatchObject(isNew);
});

test("nothing counts as deleted from a device while nobody knows which of its folders are this computer's", async () => {
  const { sn, asked } = await followed();
  const removals = [{ deviceSn: sn, projects: ["/w/kitchen"] }];
  set({ autoBackup: null, syncSettings: { ...now().syncSettings!, removals } });
  await removeExcluded();
  expect(asked).not.toContain("end of the removal");
});

test("the sessions of a project that is taken off the list while they are looked for stay on the device", async () => {
  const agentDir = "/data/context/Laptop/Codex";
  const { sn, asked, reached } = await followed((of) => [importOf(of, { status: "completed", agentDir })]);
  const { autoBackup, syncSettings } = now();
  const projects = ["/w/kitchen"];
  const found = Promise.withResolvers<object>();
  Object.assign(globalThis.desktop!.agentContext!, {
    listProjectRels: () => {
      asked.push("sessions");
      return found.promise;
    },
    setExcludedProjects: async (excludedProjects: string[]) => ({ ...syncSettings, excludedProjects }),
  });
  set({
    autoBackup: { ...autoBackup!, localSourceIds: { codex: "s", claude_code: "c" } },
    syncSettings: { ...syncSettings!, excludedProjects: projects, removals: [{ deviceSn: sn, projects }] },
  });
  const removed = removeExcluded();
  await until(() => asked.includes("sessions"));
  await setExcludedProjects([]);
  found.resolve({ rels: ["sessions/rollout-1.jsonl"], capped: false });
  await removed;
  expect(reached().filter((request) => request.includes("delete"))).toEqual([]);
  expect(asked).not.toContain("end of the removal");
});
