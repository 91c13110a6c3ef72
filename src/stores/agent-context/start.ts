import { AGENT_CONTEXT_AGENT_IDS, type AgentId } from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { isActive, isPausedBySwitch } from "#src/utils/agent-context/import-view.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import { connectionFor } from "./connection.ts";
import { detect, loadDeviceSources, removeExcluded } from "./footprints.ts";
import { applySnapshot, importEnded, refresh } from "./imports.ts";
import { connectedSn, host, isOnConnected, now, useAgentContextImportStore } from "./state.ts";
import { loadSettings } from "./switches.ts";
import {
  clearQueue,
  goOnWithInterrupted,
  goOnWithQueue,
  isSyncing,
  runAutoBackupTick,
  syncNow,
  syncWhatIsOwed,
} from "./sync.ts";

const AUTO_BACKUP_TICK_MS = 10 * 60_000;
const STARTUP_SYNC_DELAY_MS = 20_000;

/** Follows the imports of this computer and keeps its agents backed up, as long as the main window lives. */
export function startAgentContextAutoBackup(): Scope {
  const scope = new Scope();
  const bridge = host();
  if (!bridge?.onChanged || !bridge.list) return scope;
  const add = (end: (() => void) | undefined) => end && scope.add(end);

  add(bridge.onChanged((one) => applySnapshot(one)));
  add(
    bridge.onSessionWanted?.(({ deviceSn }) => {
      connectionFor({ deviceSn })
        .catch(() => undefined)
        .then((connection) => bridge.giveSession?.(deviceSn, connection))
        .catch(() => {});
    }),
  );
  add(bridge.onActivity?.(({ agent }) => void takeActivity(agent).catch(quietly)));
  add(
    importEnded.add((one) => {
      if (isOnConnected(one)) void loadDeviceSources().then(removeExcluded);
      // The user was back at its device before it had come to rest.
      if (isOnConnected(one) && isPausedBySwitch(one)) void goOnWithInterrupted().catch(quietly);
      queueMicrotask(goOnWithQueue);
    }),
  );
  add(
    useAgentContextImportStore.subscribe(({ wizard }, before) => {
      if (before.wizard.open && !wizard.open) goOnWithQueue();
    }),
  );

  const connected = () => {
    void loadDeviceSources();
    void leaveOtherDevices()
      .then(goOnWithInterrupted)
      .then(syncWhatIsOwed)
      .then(removeExcluded)
      .then(runAutoBackupTick)
      .then(goOnWithQueue)
      .then(() => Promise.all(AGENT_CONTEXT_AGENT_IDS.map(takeActivity)))
      .catch(quietly);
  };
  add(
    useConnectionStore.subscribe((now, before) => {
      const sn = now.result?.deviceSn;
      if (sn !== undefined && !snMatches(sn, before.result?.deviceSn)) connected();
      // A device that doesn't answer for a while is still the one that the user works with.
      else if (now.targetSn !== before.targetSn) void leaveOtherDevices();
    }),
  );
  add(
    subscribeSessionEpochBoundary(() => {
      clearQueue();
      void goOnWithInterrupted().catch(quietly);
    }),
  );

  const timer = setInterval(() => void runAutoBackupTick().catch(quietly), AUTO_BACKUP_TICK_MS);
  const first = setTimeout(() => void runAutoBackupTick().catch(quietly), STARTUP_SYNC_DELAY_MS);
  scope.add(() => {
    clearInterval(timer);
    clearTimeout(first);
  });
  void Promise.all([refresh(), loadSettings(), detect()])
    .then(() => connectedSn() !== undefined && connected())
    .catch(quietly);
  return scope;
}

/** The host keeps what has changed until it is taken, also while there is no device that it could go to. */
async function takeActivity(agent: AgentId): Promise<void> {
  if (connectedSn() === undefined || !isSyncing(agent)) return;
  const { paths = [], overflow = false } = (await host()?.takeActivity?.(agent)) ?? {};
  if (overflow || paths.length) syncNow(agent, overflow ? undefined : paths);
}

const quietly = (error: unknown) => console.warn("[agent-context-auto-backup] a look at the backup failed:", error);

/** Nothing goes on to a device that the user has left. */
async function leaveOtherDevices(): Promise<void> {
  const wanted = useConnectionStore.getState().targetSn ?? connectedSn();
  if (wanted === undefined) return;
  for (const one of now().imports)
    if (isActive(one) && !snMatches(one.deviceSn, wanted) && !one.cancelRequested) {
      const left = await host()?.suspend?.(one.importId);
      if (left) applySnapshot(left);
    }
}
