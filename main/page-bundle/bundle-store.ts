import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Log } from "#platform/shell.ts";
import { type JsonStateFile, jsonStateFile } from "#platform/state-file.ts";
import { count, dictionary, nullable, type ReadBy, record, text } from "#shared/readers.ts";
import {
  isRevoked,
  type RendererOtaManifest,
  type RendererRevocationList,
  validateRevocationShape,
} from "./signed-documents.ts";
import { compareRendererVersions, compareSemver } from "./versions.ts";

/** So often a version may fail for certain before it is never loaded again. */
const MOST_HARD_FAILURES = 2;
/** So often a version may start without a sign of life. It can be the computer's fault, but not for ever. */
const MOST_SILENT_STARTS = 3;

const version = nullable(text(64));
const state = record({
  /** What the next load shows; null for the installed pages. */
  active: version,
  /** The last version that was alive. */
  good: version,
  landed: dictionary(record({ minShell: text(), sha256: text(64) })),
  hardFailures: dictionary(count),
  silentStarts: dictionary(count),
});
type State = ReadBy<typeof state>;

/** What is known of the page bundles in the update folder. One file holds it, so no crash leaves half of a change. */
export class BundleStore {
  readonly folder: string;
  revocation: RendererRevocationList | undefined;
  /** The disk hasn't taken it yet. */
  #isRevocationOwed = false;
  readonly #shellVersion: string;
  readonly #log: Log;
  readonly #stateFile: JsonStateFile<State>;
  readonly #revocationFile: JsonStateFile<RendererRevocationList>;
  #state: State;

  constructor({ folder, shellVersion, log }: { folder: string; shellVersion: string; log: Log }) {
    this.folder = folder;
    this.#shellVersion = shellVersion;
    this.#log = log;
    this.#stateFile = jsonStateFile(join(folder, "state.json"), state, log);
    this.#revocationFile = jsonStateFile(join(folder, "revocation.json"), validateRevocationShape, log);
    this.#state = this.#stateFile.read() ?? {
      active: null,
      good: null,
      landed: {},
      hardFailures: {},
      silentStarts: {},
    };
    this.revocation = this.#revocationFile.read();
  }

  get active(): string | undefined {
    return this.#state.active ?? undefined;
  }

  get good(): string | undefined {
    return this.#state.good ?? undefined;
  }

  /** The version that the next load shows; undefined for the installed pages. */
  get next(): string | undefined {
    const { active, landed } = this.#state;
    if (!active || this.isBlacklisted(active) || isRevoked(active, this.revocation)) return undefined;
    const bundle = Object.hasOwn(landed, active) ? landed[active] : undefined;
    return bundle && existsSync(this.entryFile(active)) && this.#runsHere(active, bundle.minShell) ? active : undefined;
  }

  entryFile(of: string): string {
    return join(this.folder, of, "index.html");
  }

  isBlacklisted(candidate: string): boolean {
    const { hardFailures, silentStarts } = this.#state;
    return (hardFailures[candidate] ?? 0) >= MOST_HARD_FAILURES || (silentStarts[candidate] ?? 0) >= MOST_SILENT_STARTS;
  }

  /** `republish` also takes an older version than the active one. */
  shouldAdoptUpdate({ version: offered, minShell }: RendererOtaManifest, republish: boolean): boolean {
    if (isRevoked(offered, this.revocation) || this.isBlacklisted(offered)) return false;
    if (!this.#runsHere(offered, minShell)) return false;
    const active = this.active ?? this.#shellVersion;
    return republish ? offered !== active : compareRendererVersions(offered, active) > 0;
  }

  /** Whether the very bundle lies in the folder already, as after a start that went wrong. */
  hasLanded({ version: offered, sha256 }: RendererOtaManifest): boolean {
    const { landed } = this.#state;
    const known = Object.hasOwn(landed, offered) && landed[offered]?.sha256 === sha256.toLowerCase();
    return known && existsSync(this.entryFile(offered));
  }

  /** Throws when it can't be stored; then the next load shows what it would have shown. */
  activate({ version: active, minShell, sha256 }: RendererOtaManifest): void {
    const kept = Object.entries(this.#state.landed).filter(([landed]) => existsSync(this.entryFile(landed)));
    const landed = { ...Object.fromEntries(kept), [active]: { minShell, sha256: sha256.toLowerCase() } };
    const next = { ...this.#state, active, landed };
    this.#stateFile.write(next);
    this.#state = next;
  }

  revoke(revocation: RendererRevocationList): void {
    if (!this.revocation || revocation.seq > this.revocation.seq) {
      this.revocation = revocation;
      this.#isRevocationOwed = true;
    }
    if (this.#isRevocationOwed) this.#revocationFile.write(this.revocation);
    this.#isRevocationOwed = false;
  }

  /** Counted before the page had a chance: whoever ends a window that stays empty ends the proof of it, too. */
  starts(started: string): void {
    const { good, silentStarts } = this.#state;
    if (started !== good) this.#remember({ silentStarts: raised(silentStarts, started) });
  }

  markGoodRenderer(good: string): void {
    const { [good]: _silent, ...silentStarts } = this.#state.silentStarts;
    if (good !== this.#state.good || _silent) this.#remember({ good, silentStarts });
  }

  markBadRenderer(bad: string): void {
    this.#remember({ hardFailures: raised(this.#state.hardFailures, bad) });
    this.rollbackActiveRenderer(bad);
  }

  /** Back to the last good version, or to the installed pages. A newer one that has landed meanwhile stays. */
  rollbackActiveRenderer(from: string): void {
    const { active } = this.#state;
    const good = this.#state.good === from ? null : this.#state.good;
    this.#remember({ good, active: active === from ? good : active });
  }

  /** Pages that are older than those of the application don't fit it. */
  #runsHere(candidate: string, minShell: string): boolean {
    const isNewer = compareRendererVersions(candidate, this.#shellVersion) >= 0;
    return isNewer && compareSemver(this.#shellVersion, minShell) >= 0;
  }

  #remember(change: Partial<State>): void {
    this.#state = { ...this.#state, ...change };
    try {
      this.#stateFile.write(this.#state);
    } catch (error) {
      this.#log("error", "[renderer-ota] what became of an update holds for this run only", error);
    }
  }
}

const raised = (counts: Record<string, number>, name: string) => ({ ...counts, [name]: (counts[name] ?? 0) + 1 });
