import { createHash, randomUUID } from "node:crypto";
import { join } from "node:path";
import type { Log } from "#platform/shell.ts";
import { type JsonStateFile, jsonStateFile } from "#platform/state-file.ts";
import type { AgentId, AutoBackupSourceEntry, AutoBackupView, ImportConsent } from "#shared/agent-context.ts";
import type { OwedWrites } from "../../life/owed-writes.ts";
import {
  type Agreed,
  type AutoBackup,
  decodeAutoBackupSource,
  decodeState,
  type DesktopStateFile,
  forAgents,
} from "./desktop-state.ts";

type SyncPreferences = { enabled: boolean; agentEnabled: Record<AgentId, boolean> };

const digest = (...parts: string[]) => createHash("sha256").update(parts.join("\n")).digest("hex").slice(0, 32);

const NOTHING: Agreed = {
  consent: { status: "unknown", updatedAt: null },
  enabled: false,
  syncConfigured: false,
  connected: {},
};

/** Who this installation is to the devices, whether it may read the agents' folders, and how their backup is going. */
export class AgentContextStateStore {
  readonly #path: string;
  readonly #file: JsonStateFile<DesktopStateFile>;
  readonly #owedWrites: OwedWrites;
  #state: DesktopStateFile | undefined;
  /** A computer without any use for this keeps nothing of it. */
  #isKept = false;

  constructor(dir: string, log: Log, owedWrites: OwedWrites) {
    this.#path = join(dir, "state.json");
    this.#file = jsonStateFile(this.#path, decodeState, log);
    this.#owedWrites = owedWrites;
  }

  /**
   * Somebody has signed in. No session leaves because another account of this computer has agreed to it: what that one
   * chose rests until it is back. Answers the agents that this one has connected, or undefined when it was here before.
   */
  signedIn(ownerId: string, connected: Agreed["connected"]): Agreed["connected"] | undefined {
    const state = this.#read();
    const owner = digest(state.installationId, ownerId);
    const { owner: before, consent, autoBackup, resting } = state;
    if (owner === before) return undefined;
    const { enabled, syncConfigured } = autoBackup;
    const { [owner]: own = NOTHING, ...others } = resting;
    // Earlier versions didn't note whose it is.
    const change = before !== undefined && {
      consent: own.consent,
      autoBackup: { ...autoBackup, enabled: own.enabled, syncConfigured: own.syncConfigured },
      resting: { ...others, [before]: { consent, enabled, syncConfigured, connected } },
    };
    if (this.#isKept) this.#change({ ...change, owner }, true);
    else this.#state = { ...state, ...change, owner };
    return change ? own.connected : undefined;
  }

  consent(): ImportConsent {
    return this.#read().consent;
  }

  grantConsent(): ImportConsent {
    return this.#change({ consent: { status: "granted", updatedAt: Date.now() } }).consent;
  }

  /** The same on every device. */
  sourceIdFor = (agent: AgentId): string => digest(this.#installationId(), agent);
  legacySourceIdFor = (agent: AgentId): string => `${this.#installationId()}:${agent}`;
  deviceKey = (): string => digest(this.#installationId(), "device");

  autoBackup(): AutoBackup {
    return this.#read().autoBackup;
  }

  initializeSyncPreferences({ enabled, agentEnabled }: SyncPreferences): AutoBackup {
    return this.#back({ enabled, agentEnabled, syncConfigured: true });
  }

  setAutoBackupEnabled(enabled: boolean): AutoBackup {
    return this.#back({ enabled, ...(enabled && { syncConfigured: true }) }, !enabled);
  }

  setAgentSyncEnabled(agent: AgentId, enabled: boolean): AutoBackup {
    return this.#back({ agentEnabled: { ...this.autoBackup().agentEnabled, [agent]: enabled } }, !enabled);
  }

  saveAutoBackupSource(raw: AutoBackupSourceEntry): AutoBackup {
    const entry = decodeAutoBackupSource(raw);
    if (!entry) return this.autoBackup();
    const others = this.autoBackup().sources.filter(
      ({ sourceId, deviceSn }) => sourceId !== entry.sourceId || deviceSn !== entry.deviceSn,
    );
    return this.#back({ sources: [...others, entry] });
  }

  autoBackupView(settings: AutoBackup = this.autoBackup()): AutoBackupView {
    return {
      ...settings,
      localSourceIds: forAgents(this.sourceIdFor),
      legacySourceIds: forAgents(this.legacySourceIdFor),
      localDeviceKey: this.deviceKey(),
    };
  }

  /** Devices know the installation by this name, so it has to be the same from now on. */
  #installationId(): string {
    if (!this.#isKept) this.#change({});
    return this.#read().installationId;
  }

  #read(): DesktopStateFile {
    if (this.#state) return this.#state;
    const kept = this.#file.read();
    this.#isKept = kept !== undefined;
    const state = kept ?? decodeState({ installationId: randomUUID() });
    if (!state) throw new Error("no state can be made");
    return (this.#state = state);
  }

  #back(change: Partial<AutoBackup>, staysHere = false): AutoBackup {
    return this.#change({ autoBackup: { ...this.autoBackup(), ...change } }, staysHere).autoBackup;
  }

  /** What is to stay here stays here from now on, also while the disk is full. */
  #change(change: Partial<DesktopStateFile>, staysHere = false): DesktopStateFile {
    const next = decodeState({ ...this.#read(), ...change }) ?? this.#read();
    try {
      this.#file.write(next);
      this.#owedWrites.done(this.#path);
      this.#isKept = true;
    } catch (error) {
      if (!staysHere) throw error;
      this.#owedWrites.owe(this.#path, error, () => this.#change({}));
    }
    return (this.#state = next);
  }
}
