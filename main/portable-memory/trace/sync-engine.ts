import { sameStanding } from "#shared/same-standing.ts";
import {
  DEFAULT_SYNC_INTERVAL,
  normalizeSyncResult,
  type SyncInterval,
  syncIntervalMs,
  type SyncResult,
} from "#shared/memory/sync.ts";
import { isRecord, text } from "#shared/readers.ts";
import { snMatches } from "#shared/device-serial.ts";
import { type RunOptions, SyncRun } from "./sync-run.ts";
import { readSyncTransport, type SyncTransport } from "./transport.ts";

/** What a run needs to know of the memory, and tells it. */
export type SyncHost = {
  account: () => string | undefined;
  target: () => string | undefined;
  /** The memory is on, isn't paused, and nothing is being deleted. */
  mayRun: () => boolean;
  isSyncing: (now: boolean) => void;
  ended: (result: SyncResult, needsCredential: boolean) => void;
};

type Engine = {
  host: SyncHost;
  domains: readonly string[];
  run: (scope: {
    account: string;
    target: string;
    targetName: string | undefined;
    bearer: string;
    signal: AbortSignal;
  }) => RunOptions;
};

const skipped = { skipped: true } as const;
const bearerText = text(8192);

/** Copies the days to the connected device: when a page asks, and then now and then by itself. */
export class SyncEngine {
  readonly #engine: Engine;
  #transport: SyncTransport | null = null;
  /** Only in the memory: whoever has it may do anything on the device. */
  #bearer: { sn: string; value: string } | undefined;
  #refused: string | undefined;
  #running: AbortController | undefined;
  #scopeRevision = 0;
  #sequence = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(engine: Engine) {
    this.#engine = engine;
    this.setInterval(DEFAULT_SYNC_INTERVAL);
  }

  setInterval(setting: SyncInterval): void {
    const ms = syncIntervalMs(setting);
    clearInterval(this.#timer);
    if (ms !== null) this.#timer = setInterval(() => void this.#runByItself(), ms).unref();
  }

  setTransport(raw: unknown): { ok: true; scopeRevision: number } | { ok: false; error: string } {
    const given = raw === null || raw === undefined ? null : readSyncTransport(raw, this.#engine.domains);
    if (given === "no-identity") return { ok: false, error: "device identity required" };
    if (given === undefined) return { ok: false, error: "invalid transport" };
    if (!sameStanding(given, this.#transport)) {
      this.cancel();
      this.#transport = given;
    }
    return { ok: true, scopeRevision: this.#scopeRevision };
  }

  /** Whatever runs now ends, and nobody hears of its result. */
  cancel(): void {
    this.#scopeRevision++;
    this.#running?.abort(new Error("sync-cancelled"));
  }

  /** The account has gone, and its right with it. */
  forget(): void {
    this.cancel();
    this.#bearer = undefined;
    this.#refused = undefined;
  }

  end(): void {
    this.forget();
    clearInterval(this.#timer);
  }

  async syncNow(authorization: unknown, isAutomatic: boolean): Promise<SyncResult | typeof skipped> {
    const given = isRecord(authorization) ? authorization : {};
    const bearer = bearerText(given["bearer"]);
    if (bearer === undefined || !snMatches(given["deviceSn"], this.#engine.host.target())) return skipped;
    // Each refused try brings the device nearer to locking this computer out.
    if (isAutomatic && bearer === this.#refused) return skipped;
    this.#bearer = { sn: String(given["deviceSn"]), value: bearer };
    return this.#run();
  }

  async #runByItself(): Promise<void> {
    if (this.#bearer && this.#bearer.value !== this.#refused) await this.#run();
  }

  async #run(): Promise<SyncResult | typeof skipped> {
    const { host, run } = this.#engine;
    const [account, target, transport, bearer] = [host.account(), host.target(), this.#transport, this.#bearer];
    if (this.#running || !account || !target || !host.mayRun()) return skipped;
    if (!bearer || !snMatches(transport?.deviceSn, target) || !snMatches(bearer.sn, target)) return skipped;
    const controller = new AbortController();
    this.#running = controller;
    const revision = this.#scopeRevision;
    const isCurrent = () => revision === this.#scopeRevision && host.account() === account && host.target() === target;
    host.isSyncing(true);
    try {
      const scope = { account, target, targetName: transport?.targetDeviceName, bearer: bearer.value };
      const raw = await new SyncRun(run({ ...scope, signal: controller.signal })).run();
      const result = { ...normalizeSyncResult(raw, Date.now()), sequence: ++this.#sequence };
      const needsCredential = raw.verdict.kind === "credential";
      this.#refused = needsCredential ? bearer.value : undefined;
      if (isCurrent()) host.ended(result, needsCredential);
      return result;
    } catch {
      return normalizeSyncResult({ ok: false, error: "sync-cancelled" }, Date.now());
    } finally {
      this.#running = undefined;
      host.isSyncing(false);
    }
  }
}
