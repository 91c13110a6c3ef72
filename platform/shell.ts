/**
 * The desktop shell as the host process sees it: windows with the application's pages, channels to them, sessions for
 * foreign pages, dialogs, and what the operating system offers. `chromium/` implements it over an installed browser,
 * `recording/` for tests. Whatever subscribes gets back the function that ends the subscription.
 */
import type { Scope } from "#shared/scope.ts";
import type { Dialogs, Downloads, Native } from "./services.ts";
import type { Sessions } from "./sessions.ts";

export type Off = () => void;
export type Point = { x: number; y: number };
export type Size = { width: number; height: number };
export type Bounds = Point & Size;
export type Platform = "darwin" | "win32" | "linux";
export type Log = (level: "info" | "warning" | "error", message: string, detail?: unknown) => void;

/** Hears events by name. `Events` maps each name to what its listeners get. */
export type Hears<Events> = {
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Off;
};

/** An event that a listener can refuse. `refused` is final once every listener has had its turn. */
export type Refusable = { readonly refused: boolean; refuse(): void };

export type ShellOptions = {
  /** Everything that the shell keeps lies below this folder. */
  folder: string;
  /** Shown by the system beside windows and notifications. */
  name: string;
  /** The browser to use; without it the usual places are searched. */
  browser?: string | undefined;
  /** Runs without a display. */
  headless?: boolean | undefined;
  /** Opens the browser's debugging port on loopback, so that other programs of this computer can steer the pages. */
  debugging?: boolean | undefined;
  /** Language tag for the browser's own texts. */
  locale?: string | undefined;
  /** JavaScript that runs in the main frame of every window before the page's code, with `shellPort: PagePort`. */
  bridge?: string | undefined;
  /** Asked once for each permission at start. Only the application's own pages ever get one. */
  permits?: ((permission: Permission) => boolean) | undefined;
  navigation?: NavigationPolicy | undefined;
  /**
   * Names of this computer's own for frames in our pages, and what answers them: `{ "*--app.localhost": "127.0.0.1:80" }`.
   * What comes from there reaches no other service of this computer or of its network.
   */
  hosts?: Readonly<Record<string, string>> | undefined;
  /** For tests: what is heard through the microphone, "beep" or a WAV file. */
  microphone?: string | undefined;
  log?: Log | undefined;
};

export type Permission =
  | "camera"
  | "clipboard-read"
  | "clipboard-write"
  | "display-capture"
  | "geolocation"
  | "idle-detection"
  | "local-fonts"
  | "microphone"
  | "midi"
  | "notifications"
  | "window-management";

export type NavigationPolicy = {
  /**
   * Whether a page may replace itself by another address of the application. Without this rule it may only load its
   * own path again. Addresses outside the application are always refused.
   */
  allows?(address: string, window: ShellWindow): boolean;
  /** Hears every refused navigation, and every new window that a page tried to open: none ever opens by itself. */
  refused?(address: string, way: "navigation" | "new-window", window: ShellWindow): void;
};

export type StartShell = (options: ShellOptions) => Promise<Shell>;

export type Shell = Hears<ShellEvents> & {
  readonly platform: Platform;
  /** The one origin of the application's pages, for example `http://app.example.localhost`. */
  readonly origin: string;
  /** `program` is its file, `debugging` the address of the debugging port, where it was asked for. */
  readonly browser: { name: string; version: string; program?: string; debugging?: string | undefined };
  readonly windows: readonly ShellWindow[];
  /** The window exists at once; what is asked of it happens in order as soon as the browser has made it. */
  open(options: WindowOptions): ShellWindow;

  /** Answers a channel of the pages' bridge, however a page asks. One handler for each channel. */
  handle(channel: string, handler: ChannelHandler): Off;
  /**
   * Answers requests for the pages' own origin at and below a path; the longest path wins. Bodies stream both ways.
   * Only the application's own pages are answered, whatever in them asks: markup, scripts, workers.
   */
  serve(path: string, answer: Serves): Off;

  readonly displays: readonly Display[];
  /** Where the pointer is; undefined on systems that don't tell. */
  readonly cursor: (() => Point) | undefined;
  readonly appearance: Appearance;
  /** Sets the theme of native surfaces and what pages see as the system's colour scheme. */
  setTheme(theme: "dark" | "light" | "system"): void;

  /**
   * Nothing that the pages have deleted by now can be read in the files of this application any more: databases at once,
   * the rest when the application has ended, or before its next start.
   */
  forgetDeleted(): Promise<void>;
  /** Before pages delete what must be gone also when the application is cut off meanwhile: then the next start sees to it. */
  beforeDeleting(): void;

  readonly sessions: Sessions;
  readonly dialogs: Dialogs;
  readonly downloads: Downloads;
  readonly native: Native;
  /** Looks that windows really get here. Others are remembered in `WindowLooks` and not drawn. */
  readonly looks: ReadonlySet<Look>;

  /** Asks listeners, windows and pages; answers false when one of them refused, and everything stays as it was. */
  quit(): Promise<boolean>;
  /** After the end of this process the application starts again with these arguments (default: the same). */
  startAgainAfterEnd(launchArguments?: readonly string[]): void;
  /** Ends everything at once, without asking. */
  end(): Promise<void>;
};

export type ShellEvents = {
  "before-quit": Refusable;
  /** Nothing can refuse any more; windows are gone. */
  "will-quit": void;
  ended: void;
  "all-closed": void;
  displays: readonly Display[];
  appearance: Appearance;
  /** macOS: the user wants the application, by its icon in the Dock or by its menu. */
  called: void;
  /** macOS: the system opens an address with this application. */
  "open-address": Refusable & { address: string };
  /**
   * macOS: the user has quit the browser, and with it the application. Who refuses gets the browser back, but not the
   * windows.
   */
  "browser-quit": Refusable;
  /** The browser process ended by itself. With `returns` its windows come back with new pages. */
  "browser-lost": { reason: string; returns: boolean };
};

/** Who calls: always the main frame of a window, on the application's own origin. */
export type Caller = {
  readonly window: ShellWindow;
  readonly page: Page;
};

/** One loaded document. `life` ends when the page is left, reloaded, closed or crashed. */
export type Page = {
  readonly address: string;
  readonly life: Scope;
  /** Reaches only this document; harmless when it is gone. */
  send(channel: string, value?: unknown): void;
};

export type ChannelHandler = (argument: unknown, caller: Caller) => unknown;
/** `from` is known for what a page's bridge script asks through its port. */
export type Serves = (request: Request, from: Caller | undefined) => Response | Promise<Response>;

export type Display = {
  id: string;
  bounds: Bounds;
  /** Without task bar and dock. */
  workArea: Bounds;
  primary: boolean;
};

export type Appearance = { dark: boolean; highContrast: boolean; reducedTransparency: boolean };

export type Look =
  | "background-effect"
  | "click-through"
  | "frameless"
  | "title-bar-overlay"
  | "transparent"
  | "window-buttons";

export type WindowLooks = {
  title: string;
  leastSize: Size;
  resizable: boolean;
  movable: boolean;
  minimizable: boolean;
  maximizable: boolean;
  fullScreenable: boolean;
  closable: boolean;
  focusable: boolean;
  inTaskbar: boolean;
  alwaysOnTop: boolean;
  /** CSS colour behind the page. */
  background: string;
  zoom: number;
  frame: boolean;
  transparent: boolean;
  shadow: boolean;
  clickThrough: boolean;
  titleBar: "system" | "hidden";
  /** Colours of the buttons that the system draws over a hidden title bar. */
  titleBarOverlay: { color: string; symbolColor: string; height: number } | null;
  /** Place of the system's window buttons (macOS); null hides them. */
  windowButtons: Point | null;
  /** The desktop shines blurred through a transparent window, as a card with these corners. */
  backgroundEffect: { radius: number; centred: boolean; fadeMs: number } | null;
};

export type WindowOptions = Partial<WindowLooks> & {
  /** What the window is for. The host tells its callers apart by it. */
  role: string;
  /** Address within the application: path, query and hash. */
  address?: string | undefined;
  /** The size without frame-less margins; without a place the window is centred in the primary work area. */
  bounds?: Size & Partial<Point>;
  /** False keeps the window out of sight until `show`; its page runs as if it were visible. Default true. */
  visible?: boolean | undefined;
  /** Handed to the bridge script as `shellPort.start`. */
  start?: unknown;
};

export type OnTopOptions = Pick<WindowOptions, "role" | "start">;

export type WindowState = {
  bounds: Bounds;
  /** Where the window returns to from maximised, minimised or full screen. */
  normalBounds: Bounds;
  visible: boolean;
  focused: boolean;
  mode: "normal" | "minimized" | "maximized" | "full-screen";
};

/** Frames of `hosts` in the pages of a window. Each origin has a process and a storage of its own. */
export type Frames = {
  /**
   * Lets frames of this origin load, as long as it isn't taken back. The script runs in them before their own first one,
   * also in frames within them and after they went elsewhere.
   */
  begin(origin: string, script: string): Off;
  /** Runs a script in the frames of this origin that stand now, and in those within them. Nobody hears how it ended. */
  run(origin: string, script: string): void;
  /** JPEG of the frame that shows something of this address's origin; undefined while none is in view. */
  picture(address: string, width: number): Promise<Uint8Array | undefined>;
  /** A frame has crashed, hangs, or answers again after it hung. The page around it works on. */
  onLost(listener: (address: string, reason: FrameLoss) => void): Off;
};
export type FrameLoss = "crashed" | "hangs" | "answers-again";

export type ShellWindow = Hears<WindowEvents> & {
  readonly id: number;
  readonly role: string;
  /** True from the moment the window is closed for good. */
  readonly closed: boolean;
  readonly state: WindowState;
  readonly looks: Readonly<WindowLooks>;
  /** The document that the window shows; undefined before the first one and after a crash. */
  readonly page: Page | undefined;
  readonly loading: boolean;
  readonly frames: Frames;

  /** The page says that its first screen stands. A browser reports no paint of a window that waits out of sight. */
  painted(): void;
  /** Loads an address within the application. Answers false when that failed or something newer took its place. */
  load(address: string): Promise<boolean>;
  reload(): void;
  /** The stack of the page's script as it is just now, also of one that hangs. Empty when none runs. */
  whereItStands(): Promise<string>;
  /** Sends to the page that the window shows now. */
  send(channel: string, value?: unknown): void;

  show(options?: { focus?: boolean }): void;
  hide(): void;
  focus(): void;
  setMode(mode: WindowState["mode"]): void;
  /** Brings a minimised window back as it was before, also maximised. */
  restore(): void;
  setBounds(bounds: Partial<Bounds>): void;
  centre(): void;
  change(looks: Partial<WindowLooks>): void;

  /**
   * Opens a small window that stays above all others, also while this one is minimised. It goes with the page that this
   * window shows now. Undefined when the browser refuses; absent where windows can't stay on top.
   */
  openOnTop?: (address: string, size: Size, more: OnTopOptions) => Promise<ShellWindow | undefined>;

  /** Closes as the user would: listeners and the page may refuse. Answers whether the window is gone. */
  close(): Promise<boolean>;
  /** Closes without asking anybody. */
  destroy(): void;
  /** PNG of what the window shows. */
  screenshot(): Promise<Uint8Array>;
};

export type WindowEvents = {
  /** The first page has painted; a hidden window can be shown without an empty frame. */
  ready: void;
  state: { now: WindowState; before: WindowState };
  close: Refusable;
  closed: void;
  /** A navigation of the main frame. `inPlace` keeps the document (hash and history changes). */
  navigation: { address: string; inPlace: boolean };
  loaded: { address: string };
  "load-failed": { address: string; error: string };
  /** The page wants to stay open at unload. Unless a listener overrides it, the window stays. */
  stay: { readonly overridden: boolean; override(): void };
  /** A mouse button went down in the page, or up again. Only where the shell knows the pointer. */
  pressed: boolean;
  /** The page has learnt where a file lies that the user has dropped or chosen there. */
  "file-given": string;
  /** The page's process ended by itself. */
  "page-lost": { reason: "crashed" | "killed" | "out-of-memory" | "unknown" };
};
