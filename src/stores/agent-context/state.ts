import { create } from "zustand";
import type {
  AgentContextImportSnapshot,
  AgentContextSyncSettings,
  AgentDetection,
  AgentId,
  AgentProbe,
  AutoBackupView,
} from "#shared/agent-context.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { ContextImportListing } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

export type WizardStep = "intro" | "devices" | "scanning" | "confirm" | "conflict" | "progress" | "result";
export type ImportWizardState = {
  open: boolean;
  step: WizardStep;
  agent: AgentId | null;
  error: string | null;
  /** Something that the user has asked for is under way. */
  busy: boolean;
};
export type SyncFailure = { code: string; path?: string | undefined; errno?: string | undefined };

export type AgentContextState = {
  /** Every import of this computer, to whatever device. */
  imports: readonly AgentContextImportSnapshot[];
  /** The one that the wizard shows. */
  active: AgentContextImportSnapshot | null;
  wizard: ImportWizardState;
  probe: AgentProbe | null;
  autoBackup: AutoBackupView | null;
  syncSettings: AgentContextSyncSettings | null;
  detection: AgentDetection | null;
  /** What the connected device keeps of this and other computers. */
  deviceSources: (ContextImportListing & { deviceSn: string }) | null;
  /** Agents whose backup waits for its turn, or is just beginning. */
  queued: readonly AgentId[];
  /** Why the last backup of an agent didn't even begin. */
  failures: Partial<Record<AgentId, SyncFailure | undefined>>;
  /** When an agent was found to have nothing new. */
  checkedAt: Partial<Record<AgentId, number>>;
  purging: boolean;
};

export const closedWizard: ImportWizardState = { open: false, step: "intro", agent: null, error: null, busy: false };

export const useAgentContextImportStore = create<AgentContextState>()(() => ({
  imports: [],
  active: null,
  wizard: closedWizard,
  probe: null,
  autoBackup: null,
  syncSettings: null,
  detection: null,
  deviceSources: null,
  queued: [],
  failures: {},
  checkedAt: {},
  purging: false,
}));

export const { getState: now, setState: set } = useAgentContextImportStore;
export const setWizard = (change: Partial<ImportWizardState>): void =>
  set(({ wizard }) => ({ wizard: { ...wizard, ...change } }));

/** What the host offers for this; missing in a plain browser and in every window but the main one. */
export const host = () => desktop()?.agentContext;
export const isAvailable = (): boolean => host()?.prepare !== undefined;

export const connectedSn = (): string | undefined => useConnectionStore.getState().result?.deviceSn;
export const isOnConnected = ({ deviceSn }: { deviceSn: string }): boolean => snMatches(deviceSn, connectedSn());
