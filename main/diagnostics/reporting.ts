import { randomBytes } from "node:crypto";
import type { ConsentSnapshot, Frame, PageReport, Reporter } from "#shared/diagnostics/page-report.ts";
import { createOperationalFailureEvent, type SafeDetails } from "#shared/diagnostics/operational-failure.ts";
import type { DurationReport } from "#shared/diagnostics/performance-report.ts";
import type { ReportedEvent } from "./collection.ts";

const SAMPLED = 0.2;
const SAME_FOR_MS = 10 * 60_000;
const MOST_REMEMBERED = 200;

export type Report = Omit<PageReport, "at" | "components"> & {
  at?: number;
  components?: PageReport["components"];
  fatal?: boolean;
};
type Options = {
  version: string;
  pages: () => string;
  /** How the application stands: told with each report. */
  contexts: () => Record<string, SafeDetails>;
  tags: Readonly<Record<string, string>>;
  /** Only the places that are the application's own, for the host or for pages. */
  ownFrames: (isHost: boolean) => (frames: readonly Frame[]) => readonly Frame[];
  send: (event: ReportedEvent) => void;
  onConsent: (snapshot: ConsentSnapshot) => void;
  now?: () => number;
  /** From 0 to 1. */
  random?: () => number;
};
/** Something of a page that took time. */
type Timed = Pick<DurationReport, "operation" | "durationMs" | "attributes">;

/** Sends reports of failures while the user agrees. What happened before, or while they didn't, never leaves. */
export class Reporting {
  readonly #options: Options;
  readonly #now: () => number;
  #consent: ConsentSnapshot = { enabled: false, revision: 0 };
  #reporter: Reporter | undefined;
  #grantedAt = Infinity;
  readonly #told = new Map<string, number>();

  constructor(options: Options) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  get consent(): ConsentSnapshot {
    return { ...this.#consent };
  }

  setConsent(enabled: boolean, given: Reporter | null): ConsentSnapshot {
    const reporter = enabled && given ? { ...given } : undefined;
    const isSame = enabled === this.#consent.enabled && JSON.stringify(reporter) === JSON.stringify(this.#reporter);
    if (isSame) return this.consent;
    // Another account has an answer of its own, and doesn't tell what happened to the one before.
    if (!enabled) this.#grantedAt = Infinity;
    else if (!this.#consent.enabled || reporter?.accountId !== this.#reporter?.accountId) this.#grantedAt = this.#now();
    this.#reporter = reporter;
    this.#consent = { enabled, revision: this.#consent.revision + 1 };
    this.#options.onConsent(this.consent);
    return this.consent;
  }

  report(report: Report, surface: string): void {
    const now = this.#now();
    const at = Math.min(report.at ?? now, now);
    if (!this.#consent.enabled || at < this.#grantedAt || this.#isRepeated(report, surface, now)) return;
    this.#options.send(this.#eventOf(report, surface, at));
  }

  /** One in five of what pages have timed is told by itself, too, with when it began. */
  timed({ operation, durationMs, attributes }: Timed, surface: string): void {
    const now = this.#now();
    const begun = now - durationMs;
    const { random = Math.random } = this.#options;
    if (!this.#consent.enabled || begun < this.#grantedAt || random() >= SAMPLED) return;
    const [trace, span] = [randomBytes(16), randomBytes(8)].map((id) => id.toString("hex"));
    this.#options.send({
      event_id: randomBytes(16).toString("hex"),
      type: "transaction",
      transaction: operation,
      start_timestamp: begun / 1000,
      timestamp: now / 1000,
      ...this.#sender(surface),
      tags: { ...this.#tagsOf(surface), ...attributes },
      contexts: { trace: { trace_id: trace, span_id: span, op: "ui.load" } },
      spans: [],
    });
  }

  /** The same failure again and again is told once in a while. */
  #isRepeated({ errors, failure }: Report, surface: string, now: number): boolean {
    const key = JSON.stringify([surface, errors.map(({ type, message, frames }) => [type, message, frames]), failure]);
    const before = this.#told.get(key);
    if (before !== undefined && now - before >= 0 && now - before < SAME_FOR_MS) return true;
    this.#told.delete(key);
    this.#told.set(key, now);
    for (const oldest of this.#told.keys()) if (this.#told.size > MOST_REMEMBERED) this.#told.delete(oldest);
    return false;
  }

  #eventOf(report: Report, surface: string, at: number): ReportedEvent {
    const { id, errors, components = [], failure, deviceSn, connection, fatal = false } = report;
    const { contexts, ownFrames } = this.#options;
    const own = ownFrames(surface === "host");
    const around = own(components);
    const failed = failure && createOperationalFailureEvent(failure);
    const told: Record<string, string | undefined> = {
      ...this.#tagsOf(surface),
      ...failed?.tags,
      "device.sn": deviceSn,
      "connection.phase": connection?.phase,
      "connection.mode": connection?.mode,
      "connection.socket_status": connection?.socket,
    };
    return {
      event_id: id,
      timestamp: at / 1000,
      level: fatal ? "fatal" : "error",
      ...this.#sender(surface),
      ...(failed && { message: failed.message, fingerprint: failed.fingerprint }),
      // The collection wants the outermost call first, and the cause before what it caused.
      ...(errors.length > 0 && {
        exception: {
          values: errors.toReversed().map(({ type, message, frames }) => ({
            type,
            value: message,
            stacktrace: { frames: framesOf(own(frames)) },
          })),
        },
      }),
      tags: Object.fromEntries(Object.entries(told).filter(([, value]) => value !== undefined)),
      contexts: {
        ...contexts(),
        ...failed?.contexts,
        ...(around.length > 0 && { react: { frames: framesOf(around) } }),
      },
    };
  }

  /** Which part of the application tells something, and who has agreed to that. */
  #sender(surface: string): object {
    const { version, pages } = this.#options;
    const accountId = this.#reporter?.accountId;
    return {
      platform: "javascript",
      environment: "production",
      release: surface === "host" ? `morvane-desktop@${version}` : `morvane-desktop-renderer@${pages()}`,
      ...(accountId && { user: { id: accountId } }),
    };
  }

  #tagsOf(surface: string): Record<string, string> {
    const { version, pages, tags } = this.#options;
    const { edition, accountRegion } = this.#reporter ?? {};
    return {
      ...tags,
      "process.type": surface === "host" ? "main" : "renderer",
      ...(surface !== "host" && { "renderer.surface": surface }),
      "shell.version": version,
      "renderer.version": pages(),
      ...(edition && { edition }),
      ...(accountRegion && { account_region: accountRegion }),
    };
  }
}

const framesOf = (frames: readonly Frame[]) =>
  frames.toReversed().map(({ function: name, file, line, column }) => ({
    ...(name && { function: name }),
    filename: `app:///${file}`,
    lineno: line,
    colno: column,
    in_app: !file.startsWith("node:"),
  }));
