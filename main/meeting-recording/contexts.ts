import type { Caller, ShellWindow } from "#platform/shell.ts";
import { type RecordingContext, recordingContext, type RecordingScope } from "#shared/recordings.ts";

const FIELDS = ["accountId", "deviceSn", "sessionEpoch", "agentId", "baseUrl"] as const;

/** The address of a device, and of nothing on it. */
export function normalizeMeetingEndpoint(address: unknown): string | undefined {
  const url = typeof address === "string" ? URL.parse(address) : null;
  if (!url || !["http:", "https:"].includes(url.protocol)) return undefined;
  const isPlain = !url.username && !url.password && url.pathname === "/" && !url.search && !url.hash;
  return isPlain && !/[?#]$/.test(address as string) ? url.origin : undefined;
}

function parseContext(given: unknown): RecordingContext | undefined {
  const context = recordingContext(given);
  if (!context) return undefined;
  // A field that is there and can't be used makes the whole context another one.
  const isWhole = FIELDS.every(
    (name) => (given as RecordingContext)[name] === undefined || context[name] !== undefined,
  );
  const hasEndpoint = context.baseUrl === undefined || normalizeMeetingEndpoint(context.baseUrl) !== undefined;
  return isWhole && hasEndpoint ? context : undefined;
}

export const isSameScope = (a: RecordingScope, b: RecordingScope): boolean =>
  a.accountId === b.accountId && a.deviceSn === b.deviceSn;

/** For which account and device each window records. Nothing is done for a window that hasn't said so. */
export class RecordingContexts {
  readonly #contexts = new WeakMap<ShellWindow, RecordingContext>();
  /** With which device a window works while it still records for another one. */
  readonly #besides = new WeakMap<ShellWindow, string>();
  readonly #isCaptured: (scope: RecordingScope) => boolean;

  /** `isCaptured`: something is being recorded for them right now. */
  constructor(isCaptured: (scope: RecordingScope) => boolean) {
    this.#isCaptured = isCaptured;
  }

  /** Each change makes another record, so whoever waits can see that its own is over. */
  of(window: ShellWindow): RecordingContext {
    const context = this.#contexts.get(window);
    if (!context) throw new Error("this window has no recording context");
    return context;
  }

  /** Whether a recording is one that this window may bring home, or delete. */
  covers(window: ShellWindow, { accountId, deviceSn }: RecordingScope): boolean {
    const context = this.of(window);
    return accountId === context.accountId && [context.deviceSn, this.#besides.get(window)].includes(deviceSn);
  }

  /** The window asks for what waits for a device of its account. */
  lookAt(window: ShellWindow, scope: RecordingScope = this.of(window)): RecordingScope {
    if (scope.accountId !== this.of(window).accountId) throw new Error("recording scope mismatch");
    this.#besides.set(window, scope.deviceSn);
    return scope;
  }

  isCurrent(window: ShellWindow, context: RecordingContext): boolean {
    return this.#contexts.get(window) === context;
  }

  set(given: unknown, { window, page }: Caller): void {
    const next = given === null ? undefined : parseContext(given);
    if (given !== null && !next) throw new Error("invalid recording context");
    const now = this.#contexts.get(window);
    if (now && next && FIELDS.every((name) => now[name] === next[name])) return;
    if (now && !(next && isSameScope(now, next)) && this.#isCaptured(now)) {
      throw new Error("cannot change recording context while active");
    }
    if (!next) {
      this.#contexts.delete(window);
      return;
    }
    this.#contexts.set(window, next);
    this.#besides.delete(window);
    page.life.add(() => {
      if (this.isCurrent(window, next)) this.#contexts.delete(window);
    });
  }
}
