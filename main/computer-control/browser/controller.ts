import { randomBytes } from "node:crypto";
import type { Session, Sessions } from "#platform/sessions.ts";
import type { Log, Page } from "#platform/shell.ts";
import type { CommandAnswer, GuestState } from "#shared/pc-node.ts";
import { Refusal, refusalOf } from "../answers.ts";
import type { Owner } from "../partition.ts";
import { browserActions } from "./actions.ts";
import { Guest, isWebAddress, outOfTime, unlessOver } from "./guest.ts";
import { loadAddress } from "./navigation.ts";
import {
  type BrowserCommand,
  parseBrowserHostCommand,
  parseGuestCreation,
  parseGuestRegistration,
  parseProfileConfiguration,
} from "./records.ts";
import { GuestView } from "./view.ts";

const CREATION_MS = 30_000;
/** So long an agent may think about its next step. */
const THINKING_MS = 30_000;
const PLAIN_SIZE = { width: 1280, height: 800 };
const NOT_READY = new Refusal("browser_not_ready", "embedded browser is not ready");
const STOPPED = new Refusal("pc_turn_stopped", "the user has stopped this");
const FAILED = new Refusal("browser_command_failed", "the page didn't take the command");

type GuestCreation = {
  creationId: string;
  session_id: string;
  sender: Page;
  guest: Promise<Guest>;
  expires: ReturnType<typeof setTimeout>;
};
type Registered = { guest: Guest; view: GuestView; sender: Page; told: string };

type Surroundings = {
  sessions: Pick<Sessions, "unseen" | "forgetUnseen">;
  /** Fails unless these rights are those of the account that is signed in. */
  ownerOf: (partition: string) => Owner;
  /** Services of the application itself, which no agent's page may look at. */
  isOwnAddress: (address: string) => boolean;
  /**
   * Whether agents may see a page that only this computer reaches. The user is asked, except for a frame in another page.
   * `isFromHome`: it has come from there, whatever its name says.
   */
  mayReach: (partition: string, address: string, isWithinPage: boolean, isFromHome: boolean) => Promise<boolean>;
  onGuest: (sender: Page, state: GuestState) => void;
  onGone: (sender: Page, session_id: string) => void;
  now?: () => number;
  log: Log;
};

/** The pages of this computer in which a device's agents work, one for each of their sessions. */
export class BrowserHostController {
  readonly #around: Surroundings;
  readonly #now: () => number;
  readonly #actions: ReturnType<typeof browserActions>;
  readonly #creations = new Map<string, GuestCreation>();
  readonly #guests = new Map<string, Registered>();
  readonly #profiles = new Map<Page, string>();
  readonly #browsers = new Map<string, Promise<Session>>();
  /** The commands under way, each with its session. */
  readonly #running = new Map<AbortController, string>();
  #lastStepAt = -Infinity;
  #lastNumber = 0;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#now = around.now ?? Date.now;
    this.#actions = browserActions((address) => !around.isOwnAddress(address));
  }

  configureProfile(sender: Page, value: unknown): boolean {
    const { partition } = parseProfileConfiguration(value);
    const before = this.#profiles.get(sender);
    if (before !== undefined && before !== partition) this.revokeSenderGuests(sender);
    if (partition === null) {
      this.#profiles.delete(sender);
      return true;
    }
    try {
      this.#around.ownerOf(partition);
    } catch {
      return false;
    }
    if (before === undefined) sender.life.add(() => this.resetSender(sender));
    this.#profiles.set(sender, partition);
    return true;
  }

  requestGuestCreation(sender: Page, value: unknown): string {
    const { session_id, partition } = parseGuestCreation(value);
    if (this.#profiles.get(sender) !== partition) throw new Error("invalid browser guest creation request");
    const { scope } = this.#around.ownerOf(partition);
    const creationId = randomBytes(16).toString("hex");
    const guest = this.#open(partition).then(async (opened) => {
      // Whoever asked for it may be gone by now.
      if (scope.isCurrent() && this.#creations.has(creationId)) return opened;
      await opened.close();
      throw new Error("the guest isn't wanted any more");
    });
    guest.catch(() => {});
    const expires = setTimeout(() => this.#expire(creationId), CREATION_MS);
    this.#creations.set(creationId, { creationId, session_id, sender, guest, expires });
    return creationId;
  }

  async guestAttached(sender: Page, creationId: string): Promise<number> {
    const creation = this.#creations.get(creationId);
    if (creation?.sender !== sender) throw new Error("invalid browser guest registration");
    return (await creation.guest).number;
  }

  async registerGuest(sender: Page, value: unknown): Promise<boolean> {
    const { creation_id, session_id, web_contents_id } = parseGuestRegistration(value);
    const creation = this.#creations.get(creation_id);
    if (creation?.sender !== sender || creation.session_id !== session_id) return false;
    const guest = await creation.guest;
    if (guest.number !== web_contents_id || !this.#creations.delete(creation_id)) return false;
    clearTimeout(creation.expires);
    const earlier = this.#guests.get(session_id);
    const registered: Registered = { guest, view: new GuestView(guest), sender, told: "" };
    this.#guests.set(session_id, registered);
    void earlier?.guest.close();
    const tell = () => void this.#tell(session_id, registered);
    guest.onChanged(tell);
    guest.page.onClosed(() => {
      if (this.#guests.get(session_id) !== registered) return;
      this.#guests.delete(session_id);
      this.#around.onGone(sender, session_id);
    });
    tell();
    return true;
  }

  /** The command as it came; what is wrong with it is its answer. */
  async executeCommand(sender: Page, value: unknown): Promise<CommandAnswer> {
    try {
      const command = parseBrowserHostCommand(value, this.#now());
      return { success: true, ...(await this.executeWithinDeadline(sender, command)) };
    } catch (error) {
      if (error instanceof Refusal) return refusalOf(error, FAILED);
      const isOfParser = error instanceof Error && /^(invalid|unsupported|expired) /.test(error.message);
      if (isOfParser) return refusalOf(new Refusal("browser_invalid_command", error.message), FAILED);
      this.#around.log("warning", "[computer-control] a command failed in an agent's page", error);
      return refusalOf(error, FAILED);
    }
  }

  async executeWithinDeadline(sender: Page, command: BrowserCommand): Promise<Record<string, unknown>> {
    const left = command.deadline_ms - this.#now();
    if (left <= 0) throw outOfTime();
    const { guest } = this.#require(sender, command.session_id);
    const late = new AbortController();
    this.#running.set(late, command.session_id);
    const timer = setTimeout(() => late.abort(outOfTime()), left);
    const off = guest.page.onClosed(() => late.abort(NOT_READY));
    try {
      await guest.recovered(late.signal);
      return await this.#actions[command.action](guest, command.params, late.signal);
    } catch (error) {
      const { aborted, reason } = late.signal;
      // What the user has stopped isn't stuck, and they may go on in it.
      if (aborted && reason !== STOPPED && !guest.page.closed) guest.recover();
      // Whatever a step said then, the reason is that the command is over.
      throw aborted ? reason : error;
    } finally {
      this.#running.delete(late);
      this.#lastStepAt = this.#now();
      off();
      clearTimeout(timer);
    }
  }

  get isAtWork(): boolean {
    return this.#running.size > 0 || (this.#guests.size > 0 && this.#now() - this.#lastStepAt < THINKING_MS);
  }

  /** A step that waits until the user's hand rests would else come right after the press that has stopped it. */
  stopSessions(sessions: readonly string[]): void {
    for (const [command, session_id] of this.#running) if (sessions.includes(session_id)) command.abort(STOPPED);
  }

  async load(sender: Page, session_id: string, address: string): Promise<boolean> {
    if (!isWebAddress(address) || this.#around.isOwnAddress(address)) return false;
    const { guest } = this.#require(sender, session_id);
    guest.userActs();
    return loadAddress(guest, new AbortController().signal, address).then(
      () => true,
      () => false,
    );
  }

  async go(sender: Page, session_id: string, where: "back" | "reload"): Promise<void> {
    const { guest } = this.#require(sender, session_id);
    guest.userActs();
    if (where === "reload") await guest.page.command("Page.reload");
    else {
      const { currentIndex, entries } = await guest.history(AbortSignal.timeout(5000));
      const entry = entries[currentIndex - 1];
      if (entry) await guest.page.command("Page.navigateToHistoryEntry", { entryId: entry.id });
    }
  }

  /** Whoever asks for this knows that the page is gone. */
  async close(sender: Page, session_id: string): Promise<void> {
    const { guest, view } = this.#require(sender, session_id);
    this.#guests.delete(session_id);
    view.end();
    await guest.close();
  }

  view(sender: Page, session_id: string): GuestView | undefined {
    const registered = this.#guests.get(session_id);
    return registered?.sender === sender ? registered.view : undefined;
  }

  async selection(sender: Page, session_id: string): Promise<string> {
    const { guest } = this.#require(sender, session_id);
    const expression =
      "String(document.activeElement?.value?.slice(document.activeElement.selectionStart, document.activeElement.selectionEnd) || getSelection())";
    const answer = await unlessOver(AbortSignal.timeout(1000), () =>
      guest.page.command("Runtime.evaluate", { expression }),
    );
    const { value } = (answer as { result: { value?: unknown } }).result;
    return typeof value === "string" ? value.slice(0, 1_048_576) : "";
  }

  /** Closes every page that this one of ours has asked for. */
  revokeSenderGuests(sender: Page): void {
    for (const creation of this.#creations.values()) if (creation.sender === sender) this.#expire(creation.creationId);
    for (const [session_id, registered] of this.#guests) {
      if (registered.sender !== sender) continue;
      this.#guests.delete(session_id);
      registered.view.end();
      void registered.guest.close();
    }
  }

  resetSender(sender: Page): void {
    this.revokeSenderGuests(sender);
    this.#profiles.delete(sender);
  }

  /** Ends all pages, and the browsers in which they are. Whose page of ours is whose stays known: each says it only once. */
  async end(): Promise<void> {
    for (const sender of this.#profiles.keys()) this.revokeSenderGuests(sender);
    const browsers = [...this.#browsers.values()];
    this.#browsers.clear();
    await Promise.allSettled(browsers.map(async (session) => (await session).end()));
  }

  /** The account has left this computer, and so has all that its agents have seen in their pages. */
  forget(partition: string): Promise<void> {
    this.#browsers.delete(partition);
    return this.#around.sessions.forgetUnseen?.(partition) ?? Promise.resolve();
  }

  async #open(partition: string): Promise<Guest> {
    const { unseen } = this.#around.sessions;
    if (!unseen) throw NOT_READY;
    // One that has ended by itself begins anew; the same name gives the same one as long as it runs.
    const opening = unseen(partition);
    this.#browsers.set(partition, opening);
    const session = await opening;
    session.setFilter((address, isWithinPage = false, isFromHome = false) => {
      if (!isWebAddress(address)) return /^(about|data|blob):/i.test(address);
      return !this.#around.isOwnAddress(address) && this.#around.mayReach(partition, address, isWithinPage, isFromHome);
    });
    const page = await session.open("about:blank", PLAIN_SIZE);
    const guest = new Guest(page, ++this.#lastNumber);
    try {
      await guest.ready();
      return guest;
    } catch (error) {
      await guest.close();
      throw error;
    }
  }

  #require(sender: Page, session_id: string): Registered {
    const registered = this.#guests.get(session_id);
    if (registered?.sender !== sender || registered.guest.page.closed) throw NOT_READY;
    return registered;
  }

  #expire(creationId: string): void {
    const creation = this.#creations.get(creationId);
    if (!creation) return;
    this.#creations.delete(creationId);
    clearTimeout(creation.expires);
    creation.guest.then(
      (guest) => guest.close(),
      () => {},
    );
  }

  async #tell(session_id: string, registered: Registered): Promise<void> {
    const state = await registered.guest.state(session_id).catch(() => undefined);
    const text = JSON.stringify(state);
    if (!state || text === registered.told || this.#guests.get(session_id) !== registered) return;
    registered.told = text;
    this.#around.onGuest(registered.sender, state);
  }
}
