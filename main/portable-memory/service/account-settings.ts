import { type CaptureSwitches, normalizeCapture } from "#shared/memory/capture.ts";
import { EMPTY_EXCLUSIONS, type Exclusions, normalizeExclusions } from "#shared/memory/exclusions.ts";
import { DEFAULT_SYNC_INTERVAL, readSyncInterval, type SyncInterval } from "#shared/memory/sync.ts";
import { type AccountConfig, readAccountConfig, updateAccountConfig } from "../journal/account-config.ts";

export type Settings = {
  enabled: boolean;
  privacy: boolean;
  capture: CaptureSwitches;
  exclusions: Exclusions;
  backupTargetSn: string | undefined;
  syncInterval: SyncInterval;
  /** The devices that may still have what was deleted here. */
  deletionsOwed: readonly string[];
};

const settingsIn = (config: AccountConfig): Settings => ({
  enabled: config.enabled,
  privacy: config.privacy,
  capture: normalizeCapture(config.capture),
  exclusions: normalizeExclusions(config.exclusions),
  backupTargetSn: config.backupTargetSn,
  syncInterval: readSyncInterval(config["syncInterval"]) ?? DEFAULT_SYNC_INTERVAL,
  deletionsOwed: config.deletionsOwed ?? [],
});

/**
 * What the served account has chosen. What the user says counts at once in `now`; a change is made in what the disk has, one
 * after the other, and only for the account for which it was asked.
 */
export class AccountSettings {
  readonly #root: string;
  readonly #wishes: Partial<Record<keyof Settings, number>> = {};
  account: string | undefined;
  now: Settings = {
    enabled: false,
    privacy: false,
    capture: normalizeCapture({}),
    exclusions: { ...EMPTY_EXCLUSIONS },
    backupTargetSn: undefined,
    syncInterval: DEFAULT_SYNC_INTERVAL,
    deletionsOwed: [],
  };

  constructor(root: string) {
    this.#root = root;
  }

  read = async (account: string): Promise<Settings> => settingsIn(await readAccountConfig(this.#root, account));

  serve(account: string, settings: Settings): void {
    this.account = account;
    this.now = settings;
  }

  /** Answers whether nobody has wished for something else since. */
  wish(what: keyof Settings): () => boolean {
    const own = (this.#wishes[what] ?? 0) + 1;
    this.#wishes[what] = own;
    return () => this.#wishes[what] === own;
  }

  /** False when it has been overtaken, by another wish or another account; then `now` stays as it is. */
  async change(
    patch: Partial<Settings> | ((now: Settings) => Partial<Settings>),
    isStill: () => boolean = () => true,
  ): Promise<boolean> {
    const { account } = this;
    if (account === undefined) throw new Error("account-required");
    let changed: Partial<Settings> = {};
    await updateAccountConfig(this.#root, account, (current) => {
      changed = typeof patch === "function" ? patch(settingsIn(current)) : patch;
      return { ...current, ...changed } as AccountConfig;
    });
    if (this.account !== account || !isStill()) return false;
    Object.assign(this.now, changed);
    return true;
  }
}
