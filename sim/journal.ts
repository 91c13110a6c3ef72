import { Listeners } from "#shared/listeners.ts";

/** One request or client frame that reached the home. */
export type JournalEntry = {
  /** Milliseconds since 1970. */
  time: number;
  /** The region of a cloud ("CN", "Global") or the serial number of a device. */
  at: string;
  route: "cloud" | "lan" | "tunnel" | "relay";
  /** The HTTP method; "FRAME" for a client frame on a socket. */
  method: string;
  /** The path of a request or of the frame's socket, still percent-encoded. */
  path: string;
  query?: string;
  /** HTTP status; absent for frames and for requests that got no answer. */
  status?: number;
  /** The operation ran, whether or not the client ever saw the answer. */
  executed: boolean;
  /** The home doesn't know this address or frame. An end-to-end run with such an entry fails. */
  unknown?: true;
  /** Why a request was refused. */
  reason?: string;
  /** The request headers that matter to tests. */
  headers?: Record<string, string>;
  frame?: { type: string; data: unknown };
  /** What only this part of the home knows about the request: who asked, whether it was signed. */
  details?: Record<string, string | number | boolean>;
};

const LIMIT = 10_000;
const SECRET_PARAMETER = /(^|&)([^=&]*(?:token|secret|password|code)[^=&]*)=[^&]*/gi;

/** What the home was asked. Holds no token texts. */
export class Journal {
  #entries: JournalEntry[] = [];
  readonly #unknown: JournalEntry[] = [];
  readonly #watchers = new Listeners<[entry: JournalEntry]>();

  /** The newest entries, oldest first. */
  get entries(): readonly JournalEntry[] {
    return this.#entries;
  }

  /** What the home didn't know, kept even when the journal has moved on. */
  get unknown(): readonly JournalEntry[] {
    return this.#unknown;
  }

  add(entry: JournalEntry): void {
    const kept = entry.query ? { ...entry, query: entry.query.replace(SECRET_PARAMETER, "$1$2=…") } : entry;
    this.#entries.push(kept);
    if (this.#entries.length >= 2 * LIMIT) this.#entries = this.#entries.slice(-LIMIT);
    if (kept.unknown && this.#unknown.length < LIMIT) this.#unknown.push(kept);
    this.#watchers.tell(kept);
  }

  /** Settles with the first entry from now on that fits. */
  next(fits: (entry: JournalEntry) => boolean): Promise<JournalEntry> {
    return new Promise((resolve) => {
      const off = this.#watchers.add((entry) => {
        if (!fits(entry)) return;
        off();
        resolve(entry);
      });
    });
  }
}
