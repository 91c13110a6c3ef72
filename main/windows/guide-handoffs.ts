import type { guideIntent } from "#shared/bridge/window-calls.ts";
import type { ReadBy } from "#shared/readers.ts";

export type GuideIntent = ReadBy<typeof guideIntent>;

/** The page of each guide, below `#/onboarding/`. */
const PAGES: Readonly<Record<string, string>> = { "daily-trace": "daily-trace", resume: "conversation" };
const REPEAT_AFTER = 20_000;
const HAND_OVER_TIME = 30_000;

/** Carries the wish for a guide from the workspace window to the guide window that replaces it. */
export class GuideWindowHandoffs {
  readonly #now: () => number;
  #armed: (GuideIntent & { expiresAt: number }) | undefined;
  #last: { sn: string; at: number } | undefined;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /**
   * Answers the route of the guide. Null for an unknown guide, and for the same device again within 20 s: a guide that
   * sends the user back at once would otherwise swap windows for ever.
   */
  requestGuide(intent: GuideIntent): { hash: string; intent: GuideIntent } | null {
    const page = Object.hasOwn(PAGES, intent.kind) ? PAGES[intent.kind] : undefined;
    const at = this.#now();
    if (!page || (this.#last?.sn === intent.sn && at - this.#last.at < REPEAT_AFTER)) return null;
    this.#last = { sn: intent.sn, at };
    const resume = intent.kind === "resume" ? "&resume=1" : "";
    return { hash: `#/onboarding/${page}?sn=${encodeURIComponent(intent.sn)}${resume}`, intent };
  }

  armGuideIntent(intent: GuideIntent): void {
    this.#armed = { ...intent, expiresAt: this.#now() + HAND_OVER_TIME };
  }

  /** Answers the intent once, and only as long as it is fresh. */
  takeGuideIntent(): GuideIntent | null {
    const armed = this.#armed;
    this.#armed = undefined;
    return armed && armed.expiresAt >= this.#now() ? { kind: armed.kind, sn: armed.sn } : null;
  }
}
