import type { ShellWindow } from "#platform/shell.ts";
import type { GuideIntent } from "./guide-handoffs.ts";

/** What the main window was made for. */
export type Surface = "onboarding" | "workspace";

export type TransitionPayload = {
  /** Route that the new window opens. */
  hash?: string;
  /** Handed to the new window, which reads it once. */
  guide?: GuideIntent;
  /** The page that asked fades itself out meanwhile. */
  fadeOut?: boolean;
};

type Steps = {
  current: () => ShellWindow | undefined;
  waitForSafeClose: (source: ShellWindow) => Promise<void> | undefined;
  replace: (source: ShellWindow, surface: Surface, payload: TransitionPayload | undefined) => void;
  onError: (error: unknown) => void;
};

/**
 * Replaces the main window by one for another surface, on a fresh turn and only when the old one can go without losing
 * a sign-in. A newer request, or another main window, makes an older one give up.
 */
export class MainWindowTransition {
  readonly #steps: Steps;
  #revision = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(steps: Steps) {
    this.#steps = steps;
  }

  request(source: ShellWindow, surface: Surface, payload?: TransitionPayload): void {
    this.cancel();
    const revision = this.#revision;
    this.#timer = setTimeout(() => void this.#run(revision, source, surface, payload), 0);
  }

  cancel(): void {
    this.#revision++;
    clearTimeout(this.#timer);
  }

  async #run(revision: number, source: ShellWindow, surface: Surface, payload: TransitionPayload | undefined) {
    const stands = () => this.#revision === revision && this.#steps.current() === source;
    try {
      if (!stands()) return;
      await this.#steps.waitForSafeClose(source);
      if (stands()) this.#steps.replace(source, surface, payload);
    } catch (error) {
      this.#steps.onError(error);
    }
  }
}
