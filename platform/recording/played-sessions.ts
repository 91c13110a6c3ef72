import { Emitter } from "../common/emitter.ts";
import type { Cookie, Filter, ForeignPage, Session, Sessions } from "../sessions.ts";
import type { Size } from "../shell.ts";

type Parameters = Record<string, unknown>;
type Note = (what: string, value?: unknown) => void;
type Events = { address: string; closed: void; "wants-window": { address: string; byUser: boolean } };

/** A page that isn't the application's own, played by the test. */
export class PlayedForeignPage implements ForeignPage {
  address: string;
  closed = false;
  readonly size: Size | undefined;
  readonly session: PlayedSession;
  /** What the browser answers to commands; others answer an empty record. */
  readonly answers = new Map<string, (parameters: Parameters) => unknown>([
    ["Page.getFrameTree", () => ({ frameTree: { frame: { id: "main", loaderId: "1" } } })],
  ]);
  readonly #events = new Emitter<Events>(() => {});
  readonly #protocolEvents = new Emitter<Record<string, Parameters>>(() => {});
  readonly #note: Note;

  constructor(session: PlayedSession, address: string, size: Size | undefined, note: Note) {
    this.session = session;
    this.address = address;
    this.size = size;
    this.#note = note;
  }

  cookies = async (): Promise<Cookie[]> => [...this.session.cookies];
  setCookies = async (cookies: readonly Cookie[]): Promise<void> => void this.session.cookies.push(...cookies);
  onAddress = (listener: (address: string) => void) => this.#events.on("address", listener);
  onClosed = (listener: () => void) => this.#events.on("closed", listener);
  on = (event: string, listener: (parameters: Parameters) => void) => this.#protocolEvents.on(event, listener);
  onWantsWindow = (listener: (address: string, byUser: boolean) => void) =>
    this.#events.on("wants-window", ({ address, byUser }) => listener(address, byUser));
  screenshot = async (): Promise<Uint8Array> => new Uint8Array();

  async command(method: string, parameters: Parameters = {}): Promise<unknown> {
    this.#note("foreign command", { method, parameters });
    return this.answers.get(method)?.(parameters) ?? {};
  }

  async close(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    this.session.pages = this.session.pages.filter((page) => page !== this);
    this.#events.emit("closed", undefined);
  }

  // What the user and the page do.

  /** Answers whether the session's rules let it. */
  goesTo(address: string): boolean {
    if (!this.session.allows(address)) return false;
    this.address = address;
    this.#events.emit("address", address);
    return true;
  }

  wantsWindow(address: string, byUser = true): void {
    this.#events.emit("wants-window", { address, byUser });
  }

  tells(event: string, parameters: Parameters): void {
    this.#protocolEvents.emit(event, parameters);
  }
}

export class PlayedSession implements Session {
  pages: PlayedForeignPage[] = [];
  readonly cookies: Cookie[] = [];
  /** Of a session that outlives the run. */
  readonly name: string | undefined;
  allows: Filter = () => true;
  readonly #note: Note;

  constructor(name: string | undefined, note: Note) {
    this.name = name;
    this.#note = note;
  }

  async open(address: string, size?: Size): Promise<PlayedForeignPage> {
    this.#note("open foreign page", address);
    const page = new PlayedForeignPage(this, address, size, this.#note);
    this.pages.push(page);
    return page;
  }

  setFilter(allows: Filter): void {
    this.allows = allows;
  }

  async end(): Promise<void> {
    for (const page of this.pages) void page.close();
  }
}

/** Sessions whose pages a test plays. `begun` has all of them, the newest last. */
export function playSessions(note: Note): Required<Sessions> & { begun: PlayedSession[] } {
  const begun: PlayedSession[] = [];
  const begin = async (name?: string) => {
    const session = new PlayedSession(name, note);
    begun.push(session);
    return session;
  };
  const forgetUnseen = async (name: string) => note("forget unseen", name);
  return { begun, temporary: () => begin(), kept: begin, unseen: begin, forgetUnseen };
}
