import { Listeners } from "#shared/listeners.ts";
import type { Log, Off, Shell } from "#platform/shell.ts";
import {
  accountSessionCalls,
  type AccountSession as Told,
  type ActiveSession,
} from "#shared/bridge/account-session-calls.ts";
import type { Serve } from "../bridge/serve.ts";
import type { OwedWrites } from "../life/owed-writes.ts";
import { Leaving } from "./leaving.ts";

/** So many sessions nobody has at once. Near the end of all numbers no later one would count. */
const LONGEST_LEAP = 1_000_000;
const HIGHEST_AT_FIRST = Number.MAX_SAFE_INTEGER / 2;

export type DesktopNotificationSession = Told | { state: "unknown" };

/** The signed-in account under which a piece of work has begun. */
export type DesktopAccountScope = {
  readonly ownerId: string;
  readonly sessionEpoch: number;
  isCurrent(): boolean;
  /** Calls once, as soon as the session is over; at once when it is already. */
  subscribe(onInvalidated: () => void): Off;
};

/** Whose session it is, as the main window tells. Before its first word nothing of an account may begin. */
export class AccountSession {
  readonly #listeners: Listeners;
  readonly #leaving: Leaving;
  #session: DesktopNotificationSession = { state: "unknown" };

  constructor(
    serve: Serve,
    shell: Pick<Shell, "beforeDeleting" | "forgetDeleted" | "on">,
    folder: string,
    owedWrites: Pick<OwedWrites, "owe">,
    log: Log,
  ) {
    this.#listeners = new Listeners((error) =>
      log("error", "[account-session] something of the session before didn't end well", error),
    );
    const leaving = (this.#leaving = new Leaving(folder, shell, owedWrites, log));
    let isFree = false;
    this.onChanged(() => {
      if (this.#session.state === "active" && isFree) leaving.forget();
      isFree = this.#session.state === "signed-out";
    });
    serve(accountSessionCalls, {
      is: (session) => this.#become(session),
      leave(ownerId) {
        try {
          shell.beforeDeleting();
        } finally {
          leaving.begin(ownerId);
        }
      },
      cutOff: () => leaving.owed ?? null,
      async forget(isClean) {
        await shell.forgetDeleted();
        if (isClean) leaving.done();
      },
    });
  }

  get session(): DesktopNotificationSession {
    return this.#session;
  }

  /** The user signs out. A session can also end by itself, and mostly the same user goes on in the next one. */
  get isLeaving(): boolean {
    return this.#leaving.owed !== undefined;
  }

  /** The session of the account that is signed in; undefined while that is nobody, or not known yet. */
  readonly currentDesktopNotificationSession = (): ActiveSession | undefined =>
    this.#session.state === "active" ? this.#session : undefined;

  readonly captureDesktopAccountScope = (): DesktopAccountScope | undefined => {
    const session = this.currentDesktopNotificationSession();
    if (!session) return undefined;
    const isCurrent = () => isSame(this.#session, session);
    return {
      ownerId: session.ownerId,
      sessionEpoch: session.sessionEpoch,
      isCurrent,
      subscribe: (onInvalidated) => {
        const off = this.onChanged(() => {
          if (isCurrent()) return;
          off();
          onInvalidated();
        });
        if (isCurrent()) return off;
        off();
        onInvalidated();
        return off;
      },
    };
  };

  /** Hears every change, when it has happened. */
  onChanged(listener: () => void): Off {
    return this.#listeners.add(listener);
  }

  #become(session: Told): number {
    const known = "sessionEpoch" in this.#session ? this.#session.sessionEpoch : 0;
    // The word of a page that has lost its storage, or of one that doesn't know yet what another window did.
    const highest = this.#session.state === "unknown" ? HIGHEST_AT_FIRST : known + LONGEST_LEAP;
    if (session.sessionEpoch < known || session.sessionEpoch > highest) return known;
    if (isSame(this.#session, session)) return known;
    this.#session = session;
    this.#listeners.tell();
    return session.sessionEpoch;
  }
}

function isSame(a: DesktopNotificationSession, b: DesktopNotificationSession): boolean {
  if (a.state === "unknown" || b.state === "unknown") return a.state === b.state;
  return a.sessionEpoch === b.sessionEpoch && ownerOf(a) === ownerOf(b);
}

const ownerOf = (session: Told) => (session.state === "active" ? session.ownerId : undefined);
