import { centredIn, displayOf } from "#platform/displays.ts";
import type { Bounds, Point, Shell, ShellWindow, WindowLooks } from "#platform/shell.ts";
import { leastWorkspaceIn, USUAL_WORKSPACE } from "../windows/looks.ts";
import { CARD, CARD_RADIUS, SHADOW_MARGIN } from "./card.ts";
import { OnboardingShadowHitArea } from "./shadow-hit-area.ts";

export type Presentation = "intro" | "onboarding" | "workspace";

const REVEAL_FADE = 644;
const FALLBACK_AFTER = 2000;
const WORKSPACE_BUTTONS = { x: 20, y: 20 };
const CARD_BUTTONS = { x: 44, y: 44 };

/** How a workspace window stands. */
export type Placement = { bounds: Bounds; maximized: boolean };

type Surroundings = {
  window: ShellWindow;
  shell: Pick<Shell, "platform" | "displays" | "appearance" | "looks" | "cursor">;
  themeBackground: () => string;
  onGlassChanged: (enabled: boolean) => void;
  /** How the workspace stood before its window was closed. */
  placement: Placement | undefined;
  /** Where the workspace has a window of its own. */
  openWorkspace?: (() => void) | undefined;
};

/**
 * The looks of a main window that shows more than the workspace: an intro over the whole screen, then a card for
 * sign-in, set-up and guide, then an ordinary window. The page says which it needs.
 */
export class OnboardingWindow {
  readonly #around: Surroundings;
  readonly #window: ShellWindow;
  #presentation: Presentation | "pending" = "pending";
  #introCard: "hidden" | "revealing" | "visible" = "hidden";
  #glass = false;
  #drawnShadow = false;
  /** How the workspace stood before another screen took its window. */
  #workspace: Placement | undefined;
  #ready = false;
  #fallback: ReturnType<typeof setTimeout> | undefined;
  readonly #shadowHitArea: OnboardingShadowHitArea | undefined;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#window = around.window;
    this.#workspace = around.placement;
    if (canShowPageShadow(around.shell))
      this.#shadowHitArea = new OnboardingShadowHitArea(around.window, around.shell.cursor);
  }

  get presentation(): Presentation | "pending" {
    return this.#presentation;
  }

  /** How the workspace stands, or stood when it was last seen. */
  get placement(): Placement | undefined {
    return this.#presentation === "workspace" ? placementOf(this.#window) : this.#workspace;
  }

  /** `pageDrawsShadow` counts on Windows, where the card then stands in a transparent margin. */
  setPresentation(value: Presentation, pageDrawsShadow = false): boolean {
    if (this.#window.closed) return false;
    clearTimeout(this.#fallback);
    const { platform, displays } = this.#around.shell;
    const drawnShadow = this.#shadowHitArea !== undefined && value === "onboarding" && pageDrawsShadow;
    if (value === this.#presentation && drawnShadow === this.#drawnShadow) {
      this.applyTheme();
      return true;
    }
    this.#workspace = this.placement;
    this.#presentation = value;
    this.#drawnShadow = drawnShadow;
    this.#introCard = "hidden";
    const isWorkspace = value === "workspace";
    // The bounds of a maximised window would only count once it is restored.
    if (this.#window.state.mode !== "normal") this.#window.setMode("normal");
    const { workArea } = displayOf(displays, this.#window.state.bounds);
    this.#window.change({
      resizable: isWorkspace,
      maximizable: isWorkspace,
      fullScreenable: isWorkspace,
      leastSize: isWorkspace ? leastWorkspaceIn(workArea) : { width: 1, height: 1 },
      shadow: isWorkspace || (platform === "darwin" && value === "onboarding"),
      ...(platform === "darwin" ? { windowButtons: buttonsOf(value) } : {}),
    });
    this.#window.setBounds(this.#boundsFor(value, workArea));
    if (isWorkspace && this.#workspace?.maximized) this.#window.setMode("maximized");
    this.#shadowHitArea?.setEnabled(drawnShadow);
    this.applyTheme();
    if (this.#ready) this.#window.show();
    return true;
  }

  /** The card of the intro appears; it never goes back. Answers the glass state, or false when there is no intro. */
  setIntroCard(value: "revealing" | "visible"): boolean {
    if (this.#window.closed || this.#presentation !== "intro") return false;
    if (value === this.#introCard || this.#introCard === "visible") return this.#glass;
    const wasHidden = this.#introCard === "hidden";
    this.#introCard = value;
    if (wasHidden) this.applyTheme(value === "revealing" ? REVEAL_FADE : 0);
    if (value === "visible" && this.#around.shell.platform === "darwin") this.#window.change({ shadow: true });
    return this.#glass;
  }

  applyTheme(fadeMs = 0): void {
    if (this.#window.closed) return;
    const { shell, themeBackground, onGlassChanged } = this.#around;
    const seeThrough = this.#presentation !== "workspace" && shell.looks.has("transparent");
    const centred = this.#presentation === "intro" && this.#introCard !== "hidden";
    const { reducedTransparency, highContrast } = shell.appearance;
    const glass =
      (centred || this.#presentation === "onboarding") &&
      shell.platform === "darwin" &&
      shell.looks.has("background-effect") &&
      !reducedTransparency &&
      !highContrast;
    const looks: Partial<WindowLooks> = { background: seeThrough ? "#00000000" : themeBackground() };
    if (glass || this.#glass) looks.backgroundEffect = glass ? { radius: CARD_RADIUS, centred, fadeMs } : null;
    this.#window.change(looks);
    if (glass === this.#glass) return;
    this.#glass = glass;
    onGlassChanged(glass);
  }

  isGlassEnabled(): boolean {
    return this.#glass;
  }

  /** A page that never says what it needs gets an ordinary window. */
  readyToShow(): void {
    this.#ready = true;
    if (this.#presentation !== "pending") {
      this.#window.show();
      return;
    }
    this.#fallback = setTimeout(() => {
      if (this.#around.openWorkspace) this.#around.openWorkspace();
      else this.setPresentation("workspace");
    }, FALLBACK_AFTER);
  }

  dispose(): void {
    clearTimeout(this.#fallback);
    this.#shadowHitArea?.dispose();
  }

  #boundsFor(value: Presentation, area: Bounds): Bounds {
    if (value === "intro") return area;
    if (value === "workspace") {
      if (this.#workspace) return this.#workspace.bounds;
      const { width, height } = USUAL_WORKSPACE;
      return centredIn(area, { width: Math.min(width, area.width - 32), height: Math.min(height, area.height) });
    }
    const margin = this.#drawnShadow ? SHADOW_MARGIN * 2 : 0;
    return centredIn(area, {
      width: Math.min(CARD.width + margin, area.width),
      height: Math.min(CARD.height + margin, area.height),
    });
  }
}

export const placementOf = ({ state }: ShellWindow): Placement => ({
  bounds: state.normalBounds,
  maximized: state.mode === "maximized",
});

type CursorKnown = { cursor: () => Point };

/** Elsewhere the system draws the shadow, or the window has a frame. */
export function canShowPageShadow<S extends Pick<Shell, "platform" | "looks" | "cursor">>(
  shell: S,
): shell is S & CursorKnown {
  const { platform, looks, cursor } = shell;
  return platform === "win32" && looks.has("transparent") && looks.has("click-through") && cursor !== undefined;
}

function buttonsOf(value: Presentation) {
  if (value === "intro") return null;
  return value === "workspace" ? WORKSPACE_BUTTONS : CARD_BUTTONS;
}
