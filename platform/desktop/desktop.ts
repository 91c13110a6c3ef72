import type { Shortcuts } from "../services.ts";
import type { Bounds, Off, Point } from "../shell.ts";

/**
 * The other programs of this computer, as far as the system lets itself be looked at: what the user types and reads, and
 * what an agent may press and write. A part that this computer can't give is absent.
 *
 * It works in a process of its own, never in the host, because native code can take its process along.
 */
export type Desktop = {
  readonly keys?: Keys;
  readonly windows?: OtherWindows;
  readonly texts?: WindowTexts;
  readonly pictures?: WindowPictures;
  readonly clipboard?: Clipboard;
  readonly input?: Input;
  /** Milliseconds since the user last touched keyboard or mouse. */
  readonly lastInput?: () => Promise<number | undefined>;
  readonly shortcuts?: Shortcuts;
  end(): void;
};

/**
 * Key codes are those of the first PC keyboards, on every system: 30 is the key of "A", wherever the letter is. `text` is
 * what the key writes with the user's own keyboard; absent where the system doesn't tell.
 */
export type KeyEvent = { kind: "down" | "up"; code: number; text?: string };

export type Keys = {
  /** `failed` is called once, when nothing more will be heard. */
  start(hear: (event: KeyEvent | { kind: "wheel" | "click" }) => void, failed: () => void): Off;
};

export type OtherWindow = {
  id: number;
  title: string;
  /** 0 where the system doesn't tell. */
  pid: number;
  /** The path of the program, else its name. */
  program: string;
  /** What the program calls itself, where the system knows. */
  application?: string;
  bounds: Bounds;
  /** The window for which this one is a dialog; only told of what lies at a point. */
  owner?: number;
};

export type OtherWindows = {
  /** Undefined while no window is in front. */
  front(): Promise<OtherWindow | undefined>;
  /** Hears the window in front at the beginning, and whenever it or its title changes. */
  onFront(listener: (window: OtherWindow | undefined) => void): Off;
  /**
   * Hears when something takes the keyboard from the window in front, and when it gets it back: a locked screen or a
   * menu, which needn't be in front themselves.
   */
  onKeyboardTaken(listener: (isTaken: boolean) => void): Off;
  /** From the front to the back. */
  all(): Promise<OtherWindow[]>;
  /** What a click there reaches, of whatever kind: menus aren't among `all`. */
  at?(point: Point): Promise<OtherWindow | undefined>;
  bringForward(window: OtherWindow): Promise<boolean>;
  /** The dialog for which a window waits. Absent where the system doesn't tell. */
  dialogOf?(window: OtherWindow): Promise<OtherWindow | undefined>;
  /** Answers whether it has gone there. Absent where nobody but the user places windows. */
  place?(window: OtherWindow, bounds: Bounds): Promise<boolean>;
};

export type WindowText = {
  /** The whole name of the window, as in `Focus`. */
  window: string;
  text: string;
  /** False when the window shows more than it tells; a picture of it may have the rest. */
  complete: boolean;
  /** The user is in a password field. */
  secure: boolean;
};

/** Where the user's keys go. */
export type Focus = {
  pid: number;
  /** The whole name of its window. It can say more than the title: a private window of a browser says so here. */
  window: string;
  /** A password field. */
  secure: boolean;
  /** Whether what is typed there becomes text. */
  editable: boolean;
  /** They have gone elsewhere since. It is told of password fields alone, and of what may have been one. */
  isLeft?: true;
};

/** What the user writes into. `field` tells one from the other as long as they live. */
export type WrittenText = { field: string; text: string };

/** Something in a window that can be pressed or written into. */
export type WindowElement = {
  role: string;
  name: string;
  value?: string;
  secure: boolean;
  /** The user's keys go there. */
  focused: boolean;
  /** Ticked or chosen. Absent for what can't be either. */
  selected?: boolean;
  bounds: Bounds;
  /** Where the system finds it again, for as long as its window lives. */
  place: readonly string[];
};

/** What a press finds: a button, a field, or only words. */
export type WindowThing = {
  role: string;
  name: string;
  /** What is typed there becomes text. */
  editable: boolean;
  /** What is said before it, where its own name is too short to tell: "Yes" means that. */
  about: string;
};

/** `complete` is false when there is more than was looked at. */
export type WindowElements = { elements: WindowElement[]; complete: boolean };

export type WindowTexts = {
  /**
   * Hears when the user's keys go elsewhere: first undefined, at once, then where they go. Programs that say nothing to
   * assistive ones are never told.
   */
  onFocus(listener: (focus: Focus | undefined) => void): Off;
  /** Where they go in a window that has been in front for a while. Undefined when it doesn't tell. */
  focus(window: OtherWindow): Promise<Focus | undefined>;
  /**
   * What stands where the user's keys go, where an input method may make other words of them. Undefined in a password
   * field, in terminals, and where the program doesn't tell.
   */
  written(window: OtherWindow): Promise<WrittenText | undefined>;
  /** `most` is the number of elements that are looked at. */
  read(window: OtherWindow, most: number): Promise<WindowText>;
  elements(window: OtherWindow, most: number): Promise<WindowElements>;
  /**
   * What lies at a point of a window, as the program itself finds it for a click; without a point, what has the keys.
   * Undefined when it doesn't tell.
   */
  thing?(window: OtherWindow, at?: Point): Promise<WindowThing | undefined>;
  press(element: WindowElement): Promise<boolean>;
  /** Chooses a line of a window's menus by the names on the way to it. Absent where only the user does. */
  choose?(window: OtherWindow, names: readonly string[]): Promise<boolean>;
};

export type Picture = {
  width: number;
  height: number;
  rgb: Uint8Array;
  /** Where its first pixel is on the screens, unless that is where they begin to count. */
  origin?: Point;
};

export type WindowPictures = {
  /** Without a window, the whole screen. Undefined when the window is gone or hidden. */
  take(window?: OtherWindow): Promise<Picture | undefined>;
};

export type Clipboard = {
  /** Changes with each copy; undefined where the system doesn't count. */
  revision(): number | undefined;
  onChanged(listener: () => void): Off;
  /** Undefined also for what a password manager has copied. */
  text(): Promise<string | undefined>;
  png(): Promise<Uint8Array | undefined>;
  write(text: string): Promise<boolean>;
};

export type MouseButton = "left" | "middle" | "right";

type Before = () => Promise<void> | void;
/**
 * `held` are keys that are down meanwhile. `before` is asked when the mouse is there and is about to go down, each time, and
 * ends it all by an error.
 */
export type Input = {
  click(at: Point, button: MouseButton, count: number, held?: readonly string[], before?: Before): Promise<void>;
  drag(from: Point, to: Point, held?: readonly string[], before?: Before): Promise<void>;
  /** Steps of the wheel; down and right are positive. */
  wheel(at: Point, steps: Point): Promise<void>;
  /** Holds the keys in their order, then lets go of them: `["Control", "Shift", "T"]`. */
  press(keys: readonly string[]): Promise<void>;
  /** Any letters, whatever keyboard the user has. `before` is asked about each of them, and ends it all by an error. */
  type(text: string, before?: (letter: string) => Promise<void> | void): Promise<void>;
};
