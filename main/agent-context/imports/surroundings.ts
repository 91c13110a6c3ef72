import type { Log } from "#platform/shell.ts";
import type { AgentContextImportSnapshot, AgentId, ImportConnection } from "#shared/agent-context.ts";
import type { TaskRouteLease } from "../../transfer-tasks/route-leases.ts";
import type { SidecarTransferBridge } from "../../transfer-tasks/bridge.ts";
import type { TargetPathLocks, TransferConflict } from "../../transfer-tasks/target-locks.ts";
import type { ContextImportApi } from "../device-api/context-import-api.ts";
import type { WalkEntry, WalkStatistics } from "../discovery/walk.ts";
import type { SessionStager } from "../staging/session-stager.ts";
import type { AgentContextStateStore } from "../state/agent-context-state-store.ts";
import type { SyncSettingsStore } from "../state/sync-settings-store.ts";
import type { ImportRecordStore } from "./import-record-store.ts";
import type { LiveImport } from "./live-import.ts";

/** How long an import waits for what. */
export const TIMING = {
  /** Between two looks at the files of a running transfer. */
  pollMs: 1000,
  /** Until something is looked at again of which no word comes. */
  safetyMs: 10_000,
  enqueueReconcile: { attempts: 5, delayMs: 2000 },
  sweepRetry: { attempts: 4, delayMs: 1000 },
  /** A file that is being replaced isn't there for a moment. */
  vanishRecheckMs: 200,
  /** Until a cancel answers, whatever still goes on. */
  settleWaitMs: 15_000,
  /** Before a batch that failed for a passing reason goes on; their number is how often it may. */
  autoRetryDelaysMs: [2000, 5000, 15_000, 30_000, 60_000, 120_000, 300_000, 600_000],
};
export type Timing = typeof TIMING;

export type WalkWishes = {
  /** Only these files, where not everything is wanted. */
  only?: ReadonlySet<string>;
  onFailure?: (path: string, error: unknown) => void;
  statistics?: WalkStatistics;
};

/** What imports need of the rest of the host. */
export type Surroundings = {
  log: Log;
  timing: Timing;
  /** Batches as small as this. */
  batchLimits: { files: number; bytes: number };
  records: ImportRecordStore;
  store: AgentContextStateStore;
  settings: SyncSettingsStore;
  stager: SessionStager;
  transfers: Pick<
    SidecarTransferBridge,
    | "ensureStarted"
    | "areViewsSynced"
    | "enqueueUpload"
    | "findByClientRef"
    | "viewOf"
    | "onViewUpdated"
    | "filesRaw"
    | "run"
    | "leases"
    | "adoptRunningRoute"
    | "pause"
    | "cancel"
    | "remove"
  >;
  locks: TargetPathLocks;
  taskConflict: (deviceSn: string, folder: string) => TransferConflict | null;
  homeOf: (agent: AgentId) => string;
  walk: (agent: AgentId, home: string, wishes: WalkWishes) => AsyncIterable<WalkEntry>;
  /** Whether a file is of a project that the user wants to stay here, maybe only since it was planned. */
  isExcluded: (agent: AgentId, file: { path: string; rel: string }) => Promise<boolean>;
  /** How a file of a plan would be sent now; undefined when it is gone or can't be judged. */
  measure: (
    agent: AgentId,
    file: { path: string; rel: string },
  ) => Promise<{ size: number; mtime: number } | undefined>;
  /** The device of this import, with the token that it has now. */
  api: (live: LiveImport) => ContextImportApi;
  /** Asks the page for a new right to use the device. Whether it comes or not, this settles. */
  renewSession: (live: LiveImport) => Promise<unknown>;
  deviceApi: (connection: ImportConnection) => ContextImportApi;
  /** A way for one transfer. Fails while there is none. */
  lease: (live: LiveImport, taskId?: string) => Promise<TaskRouteLease>;
  deviceName: () => string;
  osUser: () => string;
  /** The account that is signed in. */
  ownerId: () => string;
  onChanged: (snapshot: AgentContextImportSnapshot) => void;
};
