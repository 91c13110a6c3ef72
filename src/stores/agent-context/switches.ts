import { AGENT_CONTEXT_AGENT_IDS, type AgentId } from "#shared/agent-context.ts";
import { parseImportErrorCode } from "#src/utils/agent-context/import-view.ts";
import { host, now, set } from "./state.ts";
import { isSyncing, setFailure, stopSync, syncNow } from "./sync.ts";

/**
 * The switches of the backup. A press counts at once on the page, and the host is told one after the other: however
 * quick the presses and whatever the host refuses, both end at what the last one says, or at what the host has.
 */

type Wishes = { enabled?: boolean; connected: Partial<Record<AgentId, boolean>> };
let wishes: Wishes = { connected: {} };
let telling: Promise<void> | undefined;

/** Turned on with no agent chosen, it takes those that are on this computer. */
export function setAutoBackupEnabled(enabled: boolean): Promise<void> {
  const { syncSettings, detection } = now();
  const hasAgent = Object.values(syncSettings?.connected ?? {}).includes(true);
  const found = enabled && !hasAgent ? (detection?.agents.filter(({ detected }) => detected) ?? []) : [];
  return press({ enabled, connected: Object.fromEntries(found.map(({ agent }) => [agent, true])) });
}

/** The first agent that is connected turns the backup on. */
export function setConnected(agent: AgentId, connected: boolean): Promise<void> {
  const isFirst = connected && !now().autoBackup?.enabled;
  return press({ connected: { [agent]: connected }, ...(isFirst && { enabled: true }) });
}

function press({ enabled, connected }: Partial<Wishes>): Promise<void> {
  wishes = {
    ...wishes,
    ...(enabled !== undefined && { enabled }),
    connected: { ...wishes.connected, ...connected },
  };
  show();
  const off = AGENT_CONTEXT_AGENT_IDS.filter((agent) => !isSyncing(agent));
  if (enabled === false || Object.values(connected ?? {}).includes(false)) void stopSync(off);
  telling ??= tell().finally(() => (telling = undefined));
  return telling;
}

/** What the user has pressed, over what the host has said last. */
function show(): void {
  set(({ autoBackup, syncSettings }) => ({
    autoBackup: autoBackup && { ...autoBackup, ...(wishes.enabled !== undefined && { enabled: wishes.enabled }) },
    syncSettings: syncSettings && {
      ...syncSettings,
      connected: { ...syncSettings.connected, ...wishes.connected },
    },
  }));
}

async function tell(): Promise<void> {
  const bridge = host();
  const begun = new Set<AgentId>();
  for (;;) {
    const { enabled, connected } = wishes;
    const [[agent, value] = []] = Object.entries(connected) as [AgentId, boolean][];
    if (enabled === undefined && agent === undefined) break;
    try {
      if (enabled !== undefined) {
        const autoBackup = await bridge?.setAutoBackupEnabled?.(enabled);
        if (autoBackup) set({ autoBackup });
        if (enabled) for (const one of AGENT_CONTEXT_AGENT_IDS) begun.add(one);
        if (wishes.enabled === enabled) delete wishes.enabled;
      } else if (agent !== undefined && value !== undefined) {
        if (value) await bridge?.setConsent?.("granted");
        const syncSettings = await bridge?.setConnected?.(agent, value);
        if (syncSettings) set({ syncSettings });
        if (value) begun.add(agent);
        if (wishes.connected[agent] === value) delete wishes.connected[agent];
      }
    } catch (error) {
      const code = parseImportErrorCode(error);
      console.warn("[agent-context-auto-backup] toggle failed:", code);
      // Only what was refused is taken back. A later press may still be waiting.
      if (enabled !== undefined && wishes.enabled === enabled) delete wishes.enabled;
      else if (agent !== undefined && wishes.connected[agent] === value) delete wishes.connected[agent];
      await loadSettings();
      for (const one of agent ? [agent] : AGENT_CONTEXT_AGENT_IDS) setFailure(one, { code });
    }
    show();
  }
  for (const agent of begun) if (isSyncing(agent)) syncNow(agent);
}

/** What the host has. Presses that it hasn't heard of yet stay. */
export async function loadSettings(): Promise<void> {
  const bridge = host();
  const [autoBackup, syncSettings] = await Promise.all([
    bridge?.getAutoBackup?.().catch(() => undefined),
    bridge?.getSyncSettings?.().catch(() => undefined),
  ]);
  set({ ...(autoBackup && { autoBackup }), ...(syncSettings && { syncSettings }) });
  show();
}
