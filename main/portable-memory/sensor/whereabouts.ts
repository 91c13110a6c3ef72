import { basename } from "node:path";
import type { Desktop, Focus, OtherWindow } from "#platform/desktop/desktop.ts";
import { Scope } from "#shared/scope.ts";
import { isTerminal } from "./terminals.ts";

/** Where the user is: what the journal says of it, and all that decides whether it may say anything. */
export type Place = {
  window: OtherWindow;
  app: string;
  title: string;
  /** The window's whole name. A private window of a browser has the same title as an ordinary one. */
  wholeName: string;
  /** The keys become text here. */
  isWriting: boolean;
  /** It tells nothing to assistive programs, and its lines have to be looked at. */
  isTerminal: boolean;
};

/** "unknown" for as long as nobody has said it, "secret" in a password field, "nowhere" without a window in front. */
type What = Place | "unknown" | "secret" | "nowhere";
/** `isExact` when the key or click is known with which the user went there. */
type Mark = {
  at: number;
  what: What;
  isExact: boolean;
  toldAt: number;
};

/**
 * Programs tell of a new field only when the keys go there already, and on a busy computer much later. Browsers change
 * the title of their window more than a second after the page.
 */
const TOLD_WITHIN = 2000;
/** That a field was left and that another was entered are two messages. */
const ONE_MOVE = 50;
/** From then on it is known what a key was typed into. */
export const KNOWN_AFTER = TOLD_WITHIN;
const KEPT_MS = 90_000;
/** A window that comes forward tells by itself where the keys go; one that doesn't is asked. */
const ASKED_AFTER = 400;
const EARLY = 300;

export const applicationOf = ({ application, program }: OtherWindow): string =>
  application || basename(program.replaceAll("\\", "/")).replace(/\.exe$/i, "");

type Options = {
  desktop: Desktop;
  now: () => number;
  /** Whether the user lets the memory look there. */
  isAllowed: (place: Place) => boolean;
  /** The user is somewhere else, or it is known now where. */
  onMoved: () => void;
  /** Another window has come forward. */
  onWindow: (window: OtherWindow | undefined) => void;
  /** Whether a window tells where the keys go. Of one that doesn't, nothing can be noted. */
  onTold: (window: OtherWindow, isTelling: boolean) => void;
};

/** Follows the user from window to window, and remembers for a while where each key went. */
export class Whereabouts {
  readonly #options: Options;
  #life = new Scope();
  #marks: Mark[] = [{ at: 0, what: "nowhere", isExact: true, toldAt: 0 }];
  /** When the user did what can lead to another field, since the last change was told. */
  #steps: number[] = [];
  /** All of the last seconds, also those that a change was put down to. */
  #allSteps: number[] = [];
  /** When the user may have been in a password field, whatever else was told in between. */
  #secrets: { since: number; until: number }[] = [];
  #front: OtherWindow | undefined;
  #frontAt = 0;
  #focus: (Focus & { at: number }) | undefined;
  #isTaken = false;
  #asking: NodeJS.Timeout | undefined;
  /** Grows whenever the user enters a password field: what was begun before can't be told from what comes after. */
  #generation = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  start(): void {
    const { windows, texts } = this.#options.desktop;
    if (!windows) return;
    this.#life.end();
    this.#life = new Scope();
    this.#life.add(windows.onKeyboardTaken((isTaken) => this.#taken(isTaken)));
    if (texts) this.#life.add(texts.onFocus((focus) => this.#focusIs(focus)));
    this.#life.add(windows.onFront((window) => this.#frontIs(window)));
    this.#life.add(() => clearTimeout(this.#asking));
  }

  stop(): void {
    this.#life.end();
    this.#front = undefined;
    this.#focus = undefined;
    this.#mark("nowhere");
  }

  get #what(): What {
    return this.#marks.at(-1)!.what;
  }

  /** Where the user is now, if that is known and allowed. */
  get place(): Place | undefined {
    const what = this.#what;
    return typeof what === "object" && this.#options.isAllowed(what) ? what : undefined;
  }

  /** The window in front, whatever may be said of it. */
  get front(): OtherWindow | undefined {
    return this.#front;
  }

  get isSecret(): boolean {
    return this.#what === "secret";
  }

  /** It isn't known yet where the user is. */
  get isUnsettled(): boolean {
    return this.#what === "unknown" || !this.#front;
  }

  /** The same as long as the user stays in one window and enters no password. Empty where nothing may be taken. */
  get token(): string {
    const place = this.place;
    return place ? `${place.window.id}:${this.#generation}:${place.title}` : "";
  }

  /** The user clicked, or pressed a key that leads from one field to the next. */
  mayLeaveField(): void {
    const now = this.#options.now();
    this.#steps = [...this.#steps.filter((at) => now - at <= TOLD_WITHIN), now];
    this.#allSteps = [...this.#allSteps.filter((at) => now - at <= TOLD_WITHIN), now];
  }

  /**
   * Where the user was at a time, once `KNOWN_AFTER` has passed since. Undefined when that isn't certain, or when nothing
   * may be written down there.
   */
  placeAt(at: number): Place | undefined {
    if (this.#secrets.some(({ since, until }) => since <= at && at < until)) return undefined;
    const first = this.#marks.findLastIndex((mark) => mark.at <= at);
    const later = this.#marks.slice(first + 1).filter((mark) => mark.at <= at + TOLD_WITHIN);
    const told = this.#marks[first]?.what;
    if (typeof told !== "object") return undefined;
    if (later.some(({ what, isExact }) => what === "secret" && !isExact)) return undefined;
    const sameWindow = later.flatMap(({ what }) =>
      typeof what === "object" && what.window.id === told.window.id ? [what] : [],
    );
    return [told, ...sameWindow].every(this.#options.isAllowed) ? told : undefined;
  }

  #mark(what: What, isOtherField = false): void {
    const now = this.#options.now();
    if (what === "secret") this.#generation++;
    const last = this.#marks.at(-1)!;
    if (what === "unknown" && last.what === "unknown" && now - last.toldAt < ONE_MOVE) return;
    const steps = isOtherField ? this.#steps.filter((at) => at >= last.at && now - at <= TOLD_WITHIN) : [];
    this.#steps = [];
    // Of several, it was the one by which least can get out of a password field.
    const step = last.what === "secret" ? steps.at(-1) : steps[0];
    const [at, isExact] = [step ?? now, step !== undefined];
    const old = this.#marks.findLastIndex(({ at }) => at < now - KEPT_MS);
    this.#marks = [...this.#marks.slice(Math.max(0, old)), { at, what, isExact, toldAt: now }];
    if (what === "secret") this.#beSecret(now, at);
    this.#options.onMoved();
  }

  /**
   * A busy program tells once more of the field before, when the keys go into a password field already, or of that field
   * only after it was left.
   */
  #beSecret(toldAt: number, until: number, otherwise?: number): void {
    const since = this.#allSteps.find((at) => toldAt - at <= TOLD_WITHIN) ?? otherwise;
    const kept = this.#secrets.filter((one) => toldAt - one.until < KEPT_MS);
    this.#secrets = since === undefined ? kept : [...kept, { since, until }];
  }

  /** What was unknown for a moment has been so since the user went there. */
  #resolve(what: What): void {
    const last = this.#marks.at(-1)!;
    if (last.what !== "unknown") return this.#mark(what);
    if (what === "secret") this.#generation++;
    this.#marks = [...this.#marks.slice(0, -1), { ...last, what }];
    if (what === "secret") this.#beSecret(last.toldAt, last.at);
    this.#options.onMoved();
  }

  #frontIs(window: OtherWindow | undefined): void {
    const isOther = window?.id !== this.#front?.id;
    this.#front = window;
    if (isOther) {
      this.#isTaken = false;
      this.#frontAt = this.#options.now();
      clearTimeout(this.#asking);
      if (window) this.#asking = setTimeout(() => void this.#ask(window), ASKED_AFTER);
      this.#options.onWindow(window);
    }
    this.#look(isOther ? "window" : undefined);
  }

  #focusIs(focus: Focus | undefined): void {
    if (focus?.isLeft) return this.#wasInSecret();
    this.#focus = focus && { ...focus, at: this.#options.now() };
    if (focus && this.#front?.pid === focus.pid) this.#options.onTold(this.#front, true);
    // Each time the keys go somewhere else it has to be told anew what is there.
    this.#look(focus ? undefined : "field");
  }

  /** The user has been in a password field, and was told to be elsewhere before anybody knew that. */
  #wasInSecret(): void {
    const now = this.#options.now();
    this.#beSecret(now, now, now - TOLD_WITHIN);
    this.#generation++;
  }

  #taken(isTaken: boolean): void {
    this.#isTaken = isTaken;
    this.#look("window");
  }

  async #ask(window: OtherWindow): Promise<void> {
    if (this.#what !== "unknown") return;
    const before = this.#focus;
    const focus = await this.#options.desktop.texts?.focus(window).catch(() => undefined);
    if (this.#front?.id !== window.id || this.#focus !== before || this.#life.ended) return;
    if (focus) this.#focusIs(focus);
    else if (this.#what === "unknown") this.#options.onTold(window, false);
  }

  #look(moved?: "field" | "window"): void {
    const what = this.#now();
    const before = this.#what;
    if (moved) return this.#mark(what, moved === "field");
    if (typeof what === "object" && typeof before === "object" && isSamePlace(what, before)) return;
    if (what !== before) this.#resolve(what);
  }

  #now(): What {
    const window = this.#front;
    if (!window || this.#isTaken) return "nowhere";
    const place = { window, app: applicationOf(window), title: window.title };
    const focus = this.#focus;
    // One that was told long before the window came forward belongs to another window of the program.
    if (focus && focus.pid === window.pid && focus.at >= this.#frontAt - EARLY) {
      if (focus.secure) return "secret";
      return { ...place, wholeName: focus.window, isWriting: focus.editable, isTerminal: isTerminal(window.program) };
    }
    return isTerminal(window.program) || isTerminal(place.app)
      ? { ...place, wholeName: window.title, isWriting: true, isTerminal: true }
      : "unknown";
  }
}

const isSamePlace = (one: Place, other: Place) =>
  one.window.id === other.window.id &&
  one.title === other.title &&
  one.wholeName === other.wholeName &&
  one.isWriting === other.isWriting;
