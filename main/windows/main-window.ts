import { Listeners } from "#shared/listeners.ts";
import { broughtInto, displayOf, primaryDisplay } from "#platform/displays.ts";
import type { Log, Refusable, Shell, ShellWindow, WindowState } from "#platform/shell.ts";
import type { RefreshLock } from "../auth/refresh-lock.ts";
import {
  canShowPageShadow,
  OnboardingWindow,
  type Placement,
  placementOf,
  type Presentation,
} from "../onboarding/onboarding-window.ts";
import type { PageBundles } from "../page-bundle/page-bundles.ts";
import { compactForGuide, restoreFromGuide, type CompactRestore } from "./guide-compact.ts";
import { GuideWindowHandoffs, type GuideIntent } from "./guide-handoffs.ts";
import { titleBarOverlay, USUAL_WORKSPACE, windowBackground, windowsWorkspaceOptions } from "./looks.ts";
import type { PageWindowOptions, PageWindows } from "./page-windows.ts";
import { MainWindowReveal } from "./reveal.ts";
import { MainWindowTransition, type Surface, type TransitionPayload } from "./transition.ts";

const PAGE = "/index.html";

export type MainWindowSurroundings = {
  shell: Shell;
  windows: PageWindows;
  bundles: Pick<PageBundles, "loadRendererInto">;
  lock: RefreshLock;
  log: Log;
  /** Tell a page what became of its window. */
  events: Record<
    "onMaximizedChanged" | "onFullScreenChanged" | "onPutAway" | "onOnboardingGlassChanged",
    (now: boolean, window: ShellWindow) => void
  >;
};

type StateListener = (change: { now: WindowState; before: WindowState }, window: ShellWindow) => void;
type CloseListener = (close: Refusable, window: ShellWindow) => void;

/**
 * The window with the application's own screens. Most shells show them all in one window that changes its looks. Where
 * Windows draws its buttons over the page, the workspace has a window of its own, and moving between it and the onboarding
 * replaces the window.
 */
export class MainWindow {
  readonly transition: MainWindowTransition;
  readonly handoffs = new GuideWindowHandoffs();
  /** Settles with the first picture of any main window. The one that was opened first may be replaced before it has one. */
  readonly seen: Promise<void>;
  /** Whether something runs in the page that would end with it. Then neither newer pages nor another window take its place. */
  isNeeded: () => boolean = () => false;
  #isSeen = () => {};
  readonly #stateListeners = new Listeners<Parameters<StateListener>>();
  readonly #closeListeners = new Listeners<Parameters<CloseListener>>();
  readonly #around: MainWindowSurroundings;
  readonly #nativeWorkspace: boolean;
  #window: ShellWindow | undefined;
  /** The last window that could be seen. */
  #shown: ShellWindow | undefined;
  #surface: Surface = "onboarding";
  /** The looks of a window that isn't a native workspace window. */
  #onboarding: OnboardingWindow | undefined;
  #revealing: { window: ShellWindow; at: number; reveal: MainWindowReveal } | undefined;
  #compact: CompactRestore | undefined;
  /** How the workspace stood in the window before. */
  #placement: Placement | undefined;

  constructor(around: MainWindowSurroundings) {
    this.#around = around;
    this.seen = new Promise((resolve) => (this.#isSeen = resolve));
    this.#nativeWorkspace = around.shell.platform === "win32" && around.shell.looks.has("title-bar-overlay");
    this.transition = new MainWindowTransition({
      current: () => this.#window,
      waitForSafeClose: (source) => around.lock.waitForSafeClose(source.page),
      replace: (source, surface, payload) => this.#replace(source, surface, payload),
      onError: (error) => around.log("error", "[main-window] switching windows failed", error),
    });
  }

  get current(): ShellWindow | undefined {
    return this.#window;
  }

  /** The controller of the looks; undefined while a native workspace window stands. */
  get onboarding(): OnboardingWindow | undefined {
    return this.#onboarding;
  }

  open(): ShellWindow {
    return this.#create("onboarding", "");
  }

  /** Brings the window to the front, also one that was hidden or is about to go, or makes one. */
  focus(): void {
    const window = this.#window ?? this.open();
    // A window that waits for its first picture shows itself.
    if (window !== this.#shown) return;
    this.#around.windows.comeBack(window);
    this.#around.events.onPutAway(false, window);
  }

  /** Hides the window when it is in front, and brings it there otherwise. */
  toggle(): void {
    const { state } = this.#window ?? {};
    if (state?.visible && state.focused && state.mode !== "minimized") this.#window?.hide();
    else this.focus();
  }

  /** Hears the state of whatever window is the main one. */
  onState(listener: StateListener): void {
    this.#stateListeners.add(listener);
  }

  /** Hears when it shall close, before its page is asked. */
  onClose(listener: CloseListener): void {
    this.#closeListeners.add(listener);
  }

  /**
   * In place of its close: it goes out of sight, to where the user finds it again. Its page ends what else the close would
   * have ended, such as a film.
   */
  putAway(window: ShellWindow): void {
    this.#around.windows.stay(window);
    this.#around.events.onPutAway(true, window);
    if (this.#around.shell.native.tray?.visible) window.hide();
    else window.setMode("minimized");
  }

  setPresentation(presentation: Presentation, pageDrawsShadow = false): boolean {
    const window = this.#window;
    if (!window) return false;
    if (!this.#nativeWorkspace) return this.#onboarding?.setPresentation(presentation, pageDrawsShadow) ?? false;
    const surface: Surface = presentation === "workspace" ? "workspace" : "onboarding";
    if (surface !== this.#surface) {
      if (this.isNeeded()) return false;
      this.transition.request(window, surface);
      return true;
    }
    this.transition.cancel();
    if (surface === "onboarding") return this.#onboarding?.setPresentation(presentation, pageDrawsShadow) ?? false;
    if (this.#revealing?.window === window) {
      this.#around.log("info", `[main-window] workspace rendered after ${Date.now() - this.#revealing.at} ms`);
      this.#revealing.reveal.rendered();
    }
    return true;
  }

  openGuideWindow(intent: GuideIntent): boolean {
    const window = this.#window;
    if (!this.#nativeWorkspace || this.#surface !== "workspace" || !window || this.isNeeded()) return false;
    const guide = this.handoffs.requestGuide(intent);
    if (!guide) return false;
    this.transition.request(window, "onboarding", { hash: guide.hash, guide: guide.intent });
    return true;
  }

  openWorkspaceWindow(path: string): boolean {
    const window = this.#window;
    if (!this.#nativeWorkspace || this.#surface !== "onboarding" || !window) return false;
    if (!/^\/workspace([/?]|$)/.test(path)) return false;
    this.transition.request(window, "workspace", { hash: `#${path}`, fadeOut: true });
    return true;
  }

  setGuideCompact(compact: boolean): boolean {
    const window = this.#window;
    if (!window || !this.#showsWorkspace) return false;
    if (compact) this.#compact ??= compactForGuide(window, this.#around.shell.displays);
    else if (this.#compact) {
      const restore = this.#compact;
      this.#compact = undefined;
      restoreFromGuide(window, restore);
    }
    return true;
  }

  applyWindowThemeBackground(): void {
    this.#onboarding?.applyTheme();
    if (this.#onboarding) return;
    this.#window?.change({ background: this.#background(), titleBarOverlay: titleBarOverlay(this.#dark) });
  }

  get #showsWorkspace(): boolean {
    return this.#onboarding ? this.#onboarding.presentation === "workspace" : this.#surface === "workspace";
  }

  get #dark(): boolean {
    return this.#around.shell.appearance.dark;
  }

  #background(): string {
    return windowBackground(this.#dark);
  }

  #create(surface: Surface, hash: string): ShellWindow {
    const { windows, shell } = this.#around;
    const isWorkspace = surface === "workspace";
    const looks = isWorkspace ? this.#workspaceLooks() : onboardingLooks(shell);
    const window = windows.open({
      role: "main",
      address: PAGE + hash,
      visible: false,
      background: this.#background(),
      ...looks,
    });
    this.#around.bundles.loadRendererInto(window);
    const onboarding = isWorkspace ? undefined : this.#onboardingOf(window);
    this.#window = window;
    this.#surface = surface;
    this.#onboarding = onboarding;
    window.on("ready", () => this.#ready(window));
    window.on("closed", () => this.#closed(window, onboarding));
    window.on("close", (close) => this.#closeListeners.tell(close, window));
    window.on("state", ({ now, before }) => {
      if (now.visible) this.#shown = window;
      this.#stateListeners.tell({ now, before }, window);
      const { onMaximizedChanged, onFullScreenChanged } = this.#around.events;
      const changed = (mode: WindowState["mode"]) => (now.mode === mode) !== (before.mode === mode);
      if (changed("maximized")) onMaximizedChanged(now.mode === "maximized", window);
      if (changed("full-screen")) onFullScreenChanged(now.mode === "full-screen", window);
    });
    window.on("navigation", ({ address, inPlace }) => {
      // Whoever comes straight into the workspace, without an onboarding screen that says so, doesn't wait for a window.
      const entersWorkspace = inPlace && URL.parse(address)?.hash.startsWith("#/workspace");
      if (entersWorkspace && onboarding?.presentation === "pending") this.setPresentation("workspace");
    });
    return window;
  }

  #onboardingOf(window: ShellWindow): OnboardingWindow {
    const { shell, events } = this.#around;
    const { bounds, maximized = false } = this.#placement ?? {};
    return new OnboardingWindow({
      window,
      shell,
      themeBackground: () => this.#background(),
      // Its screen may be gone.
      placement: bounds && { bounds: broughtInto(displayOf(shell.displays, bounds).workArea, bounds), maximized },
      onGlassChanged: (enabled) => events.onOnboardingGlassChanged(enabled, window),
      openWorkspace: this.#nativeWorkspace ? () => this.transition.request(window, "workspace") : undefined,
    });
  }

  #workspaceLooks(): Partial<PageWindowOptions> {
    const { shell } = this.#around;
    // The user has put a window that was seen where it is.
    const seen = this.#window === this.#shown ? this.#window?.state.bounds : undefined;
    const stood = seen ?? this.#placement?.bounds ?? this.#window?.state.bounds;
    const display = stood ? displayOf(shell.displays, stood) : primaryDisplay(shell.displays);
    return {
      ...windowsWorkspaceOptions(display.workArea, this.#dark, this.#placement?.bounds),
      facts: { nativeWindowControls: true },
    };
  }

  #replace(source: ShellWindow, surface: Surface, payload: TransitionPayload = {}): void {
    const { log, windows } = this.#around;
    this.#keepPlacement(source);
    const hash = payload.hash ?? URL.parse(source.page?.address ?? "")?.hash ?? "";
    const window = this.#create(surface, hash);
    if (payload.guide) this.handoffs.armGuideIntent(payload.guide);
    if (surface === "workspace") {
      const at = Date.now();
      log("info", "[main-window] switching to the workspace window", { guide: payload.fadeOut === true });
      const reveal = new MainWindowReveal(() => {
        log("info", `[main-window] workspace window shown after ${Date.now() - at} ms`);
        if (this.#revealing?.window === window) this.#revealing = undefined;
        this.#showWorkspace(window);
      });
      this.#revealing = { window, at, reveal };
    }
    windows.destroySafely(source);
  }

  #ready(window: ShellWindow): void {
    this.#isSeen();
    if (this.#window !== window) return;
    if (this.#onboarding) this.#onboarding.readyToShow();
    else if (this.#revealing?.window === window) {
      this.#around.log("info", `[main-window] workspace ready-to-show after ${Date.now() - this.#revealing.at} ms`);
      this.#revealing.reveal.ready();
    } else this.#showWorkspace(window);
  }

  #showWorkspace(window: ShellWindow): void {
    if (this.#placement?.maximized) window.setMode("maximized");
    window.show();
  }

  #closed(window: ShellWindow, onboarding: OnboardingWindow | undefined): void {
    onboarding?.dispose();
    if (this.#revealing?.window === window) {
      this.#revealing.reveal.dispose();
      this.#revealing = undefined;
    }
    if (this.#window !== window) return;
    this.transition.cancel();
    this.#keepPlacement(window);
    this.#onboarding = undefined;
    this.#window = undefined;
  }

  /** For the next window with the workspace. */
  #keepPlacement(window: ShellWindow): void {
    this.#placement = this.#compact ?? (this.#onboarding ? this.#onboarding.placement : placementOf(window));
    this.#compact = undefined;
  }
}

/** Before the page has said what it needs. */
function onboardingLooks(shell: Shell): Partial<PageWindowOptions> {
  const { platform, looks } = shell;
  if (!looks.has("transparent")) return { bounds: USUAL_WORKSPACE };
  return {
    bounds: USUAL_WORKSPACE,
    transparent: true,
    titleBar: "hidden",
    frame: platform === "darwin",
    facts: {
      ownWindowControls: platform === "win32" && looks.has("frameless"),
      onboardingShadow: canShowPageShadow(shell),
    },
  };
}
