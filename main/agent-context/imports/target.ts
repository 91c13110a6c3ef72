import { posix } from "node:path";
import type { ContextImportSource } from "#shared/context-import.ts";
import { AgentContextError, mapApiError } from "../device-api/import-errors.ts";
import { isNormalizedAbsolutePosixPath } from "../device-api/import-plan.ts";
import type { ContextImportApi } from "../device-api/context-import-api.ts";
import { rekey } from "./batch-files.ts";
import type { BatchTransfers } from "./batch-transfers.ts";
import type { ImportRecord } from "./import-record.ts";
import type { LiveImport } from "./live-import.ts";
import type { Surroundings } from "./surroundings.ts";

const MOST_NAMES = 10;
type Wish = { folderName: string; recreate: boolean };

/** Where an import writes on its device. Never into a folder that holds something of somebody else. */
export class ImportTarget {
  readonly #around: Surroundings;
  readonly #transfers: BatchTransfers;

  constructor(around: Surroundings, transfers: BatchTransfers) {
    this.#around = around;
    this.#transfers = transfers;
  }

  async registerSource(
    { sourceId, agent, deviceSn, deviceName }: ImportRecord,
    api: ContextImportApi,
    { folderName, recreate }: Wish,
  ): Promise<ContextImportSource> {
    const { settings, store, osUser } = this.#around;
    const remembered = settings.get().locations[deviceSn];
    let base = remembered?.rootName ?? folderName;
    for (let attempt = 0; ; attempt++) {
      const { source, created } = await api.createSource({
        source_id: sourceId,
        device_key: store.deviceKey(),
        agent,
        device_name: deviceName,
        os_user: osUser(),
        folder_name: attempt === 0 ? base : `${base} (${attempt})`,
        recreate,
      });
      const { status, agent_dir: agentDir, target_path: targetPath } = source;
      if (status === "missing" || !agentDir || !targetPath) return source;
      // An earlier start may have ended between naming the folder and looking into it.
      const wasUsed = !created && source.last_status !== "";
      const isOurs = wasUsed || remembered?.agentDirs[agent] === agentDir || (await api.isDirEmpty(agentDir));
      if (isOurs) {
        settings.rememberLocation(deviceSn, agent, posix.basename(targetPath), agentDir);
        return source;
      }
      this.#say(
        `the device folder for this source already holds data that is not ours; asking for another folder: attempt ${attempt + 1}`,
      );
      await api.deleteSource(sourceId).catch((error: unknown) => {
        if (mapApiError(error).code !== "SOURCE_NOT_FOUND") throw error;
      });
      if (attempt === MOST_NAMES - 1)
        throw new AgentContextError("ROOT_UNAVAILABLE", "no empty folder for this computer on the device");
      base ||= posix.basename(targetPath);
    }
  }

  /** The user may have moved or deleted the folder since it was looked at. */
  async resolve(record: ImportRecord, api: ContextImportApi): Promise<void> {
    let found: Awaited<ReturnType<ContextImportApi["resolveSource"]>>;
    try {
      found = await api.resolveSource(record.sourceId);
    } catch (error) {
      if (mapApiError(error).code !== "UNSUPPORTED") throw error;
      return this.#say("source resolve unsupported by this local-server, keeping the recorded target");
    }
    if (found.status === "missing")
      throw new AgentContextError("SOURCE_MISSING", "target directory missing; re-import to allocate a new root");
    if (found.status === "unknown")
      return this.#say("source resolve returned an unknown status, keeping the recorded target");
    if (found.status === "relocated") this.#say("source root relocated on the device, retargeting the import");
    const targetPath = found.target_path || record.targetPath;
    const agentDir = found.agent_dir || record.agentDir;
    if (!isBelow(agentDir, targetPath))
      throw new AgentContextError("SERVER_INVALID", "the agent folder isn't below this computer's folder");
    Object.assign(record, { targetPath, agentDir });
    if (found.location_lease) record.locationLease = found.location_lease;
  }

  /** From here on nobody else begins to move files there; whoever does already goes first. */
  assertFree({ importId, deviceSn, agentDir }: ImportRecord): void {
    this.#around.locks.hold(importId, deviceSn, agentDir);
    const conflict = this.#around.taskConflict(deviceSn, agentDir);
    if (!conflict) return;
    const { type, status } = conflict;
    const what = `a ${type} task (${status}) in the task center targets this folder`;
    throw new AgentContextError("TARGET_BUSY", `${what}; finish or cancel it before importing`);
  }

  /** Tasks that would write into a folder that was left aren't taken up again. */
  async retargetStaleBatches(live: LiveImport, before: string): Promise<void> {
    const { record } = live;
    for (const batch of record.batches) {
      const isBound = (batch.taskId ?? batch.clientRef) !== null && batch.status !== "done";
      if (!isBound || (batch.targetDir ?? before) === record.agentDir) continue;
      await this.#transfers.reachable();
      const task = this.#transfers.find(live, batch);
      if (task) await this.#transfers.cancel(task.id);
      rekey(batch);
      const what = "batch bound to the old target dropped, re-enqueueing under a new key";
      this.#say(`${what}: batch ${batch.index} attempt ${batch.attempt}`);
    }
  }

  /** Looks at the folder again, also for what has been queued already. */
  async refresh(live: LiveImport, api: ContextImportApi): Promise<void> {
    const before = live.record.agentDir;
    await this.resolve(live.record, api);
    await this.retargetStaleBatches(live, before);
  }

  #say(text: string): void {
    this.#around.log("info", `[agent-context] ${text}`);
  }
}

export const isBelow = (inner: string, outer: string): boolean =>
  isNormalizedAbsolutePosixPath(inner) && inner !== outer && inner.startsWith(outer === "/" ? "/" : `${outer}/`);
