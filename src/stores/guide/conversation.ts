import { createStore } from "zustand";
import type { GuideReply } from "./reply.ts";
import { GuideTalk } from "./talk.ts";
import { GuideVoice } from "./voice.ts";

/** The assistant thinks with models of the cloud, and the user doesn't want that. */
export class DeclinedError extends Error {}

export type ConversationState = {
  reply: GuideReply | undefined;
  isBusy: boolean;
  failure: "declined" | "failed" | undefined;
};

type Around = {
  deviceSn: string;
  /** What the account is called. */
  accountName: () => string | undefined;
  /** Services that the user has connected, the usual ones first. */
  connectors?: () => readonly string[];
  /** Rejects with a `DeclinedError` when the user doesn't agree. */
  askForConsent: () => Promise<void>;
  /** Puts words where the user finds them and can send them. */
  keep: (said: string) => void;
  patienceMs?: number;
};

/** The first talk with one device, typed and aloud: what is on screen, and what the user can do about it. */
export class GuideConversation {
  readonly store = createStore<ConversationState>(() => ({ reply: undefined, isBusy: true, failure: undefined }));
  readonly voice: GuideVoice;
  readonly #around: Around;
  #talk: GuideTalk | undefined;

  constructor(around: Around) {
    this.#around = around;
    const spoken = async (said: string, ask: (talk: GuideTalk) => Promise<GuideReply>) => {
      const talk = this.#talk;
      const next =
        talk &&
        (await this.#follow(
          talk,
          talk.say(() => ask(talk)),
        ));
      // Whatever couldn't be saved isn't lost.
      if (!next && said) around.keep(said);
      return next;
    };
    this.voice = new GuideVoice(
      {
        context: () => this.#talk?.context,
        takesUpdates: () => this.#talk?.takesUpdates ?? false,
        accept: (update, said) => this.#talk?.accept(update, said),
        miss: () => this.#talk?.miss(),
        save: (update, said) => spoken(said, (talk) => talk.save(update)),
        tell: (said) => spoken(said, (talk) => talk.hear(said)),
        keep: around.keep,
      },
      around.patienceMs,
    );
  }

  get deviceSn(): string {
    return this.#around.deviceSn;
  }

  /** Begins, or goes on where the device stands. */
  async open(): Promise<GuideReply | undefined> {
    const { deviceSn, accountName, connectors, askForConsent } = this.#around;
    const talk = new GuideTalk(deviceSn, accountName(), connectors);
    this.#talk = talk;
    return this.#sayNext(
      talk,
      askForConsent().then(() => talk.open()),
    );
  }

  /** True when the answer was taken. */
  async answer(text: string): Promise<boolean> {
    // Whoever types has changed their mind about what they were saying.
    this.voice.cancel();
    this.voice.silence();
    this.voice.forgive();
    const asked = this.store.getState().reply?.step;
    // The device may have heard the answer before the connection broke off.
    if (this.#talk?.isOver) {
      const shown = await this.open();
      if (shown?.step !== asked) return shown !== undefined;
    }
    const talk = this.#talk;
    return (
      talk !== undefined &&
      (await this.#sayNext(
        talk,
        talk.say(() => talk.hear(text)),
      )) !== undefined
    );
  }

  /** Ends the talk. Undefined when the page has gone on meanwhile, or the device still has a question. */
  async complete(): Promise<{ talk: string; isSettled: boolean } | undefined> {
    const talk = this.#talk;
    if (!talk) return undefined;
    this.store.setState({ isBusy: true });
    const outcome = await talk.complete().catch(() => "unknown" as const);
    if (this.#talk !== talk) return undefined;
    if (outcome !== "open") return { talk: talk.id, isSettled: outcome === "completed" };
    await this.#sayNext(talk, talk.open());
    return undefined;
  }

  end(): void {
    this.#talk = undefined;
    this.voice.end();
  }

  async #sayNext(talk: GuideTalk, next: Promise<GuideReply>): Promise<GuideReply | undefined> {
    const shown = await this.#follow(talk, next);
    if (shown) void this.voice.say(shown.prompt);
    return shown;
  }

  /** Shows what comes next, unless the page has gone or begun anew meanwhile. */
  async #follow(talk: GuideTalk, next: Promise<GuideReply>): Promise<GuideReply | undefined> {
    this.store.setState({ isBusy: true, failure: undefined });
    try {
      const reply = await next;
      if (this.#talk !== talk) return undefined;
      this.store.setState({ isBusy: false, reply });
      return reply;
    } catch (error) {
      console.warn("[guide] the talk doesn't go on:", error);
      const failure = error instanceof DeclinedError ? "declined" : "failed";
      if (this.#talk === talk) this.store.setState({ isBusy: false, failure });
      return undefined;
    }
  }
}
