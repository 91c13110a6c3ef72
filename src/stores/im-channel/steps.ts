import { createStore, type StoreApi } from "zustand/vanilla";
import { t } from "#src/i18n/imChannel.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { currentIMClient, standingWithChannels } from "./channels.ts";

/** A failure of a set-up is its sentence with the error behind it. */
export type Shown = { isBusy: boolean; failure?: string | undefined; cause?: unknown };
export type Work = (client: LocalServerClient, isOver: () => boolean) => Promise<void>;

/** A failure that has its sentence already. */
export class Told extends Error {}

/**
 * A set-up that goes step by step. One step runs at a time, and none ends without a word: with the account or the device
 * on which it was begun gone, it says so and does nothing elsewhere.
 */
export class SetupSteps<View extends Shown> {
  readonly view: StoreApi<View>;
  readonly #begun = standingWithChannels();
  readonly isCurrent = (): boolean => !this.#begun.isOver();
  #generation = 0;

  constructor(first: View) {
    this.view = createStore<View>(() => first);
  }

  protected show(next: Omit<View, "isBusy"> & Partial<Shown>): void {
    this.view.setState({ isBusy: false, ...next } as View, true);
  }

  /** Tells later whether this set-up still stands as it does now. */
  protected standing(): () => boolean {
    const generation = this.#generation;
    return ownLife(() => generation === this.#generation, this.isCurrent).isOver;
  }

  /** What runs now is no longer wanted. */
  protected end(): void {
    this.#generation++;
    this.view.setState({ isBusy: false } as Partial<View>);
  }

  /** A failure stays on its step, and with it what was typed. */
  protected async run(work: Work, explain: (error: unknown) => string): Promise<void> {
    if (this.view.getState().isBusy) return;
    const change = (next: Shown) => this.view.setState(next as Partial<View>);
    const refuse = (failure: string) => change({ failure, cause: undefined, isBusy: false });
    if (!this.isCurrent()) return refuse(t("imChannel:error.otherDevice"));
    const client = currentIMClient();
    if (!client) return refuse(t("imChannel:error.connectFirst"));
    const generation = this.#generation;
    const isOver = this.standing();
    change({ isBusy: true, failure: undefined, cause: undefined });
    try {
      await work(client, isOver);
    } catch (error) {
      console.warn("[im-connect] a step failed:", error instanceof Error ? error.name : "");
      const failure = error instanceof Told ? error.message : explain(error);
      if (!isOver()) change({ failure, cause: error, isBusy: false });
    } finally {
      if (generation === this.#generation) {
        if (this.isCurrent()) this.view.setState({ isBusy: false } as Partial<View>);
        else refuse(t("imChannel:error.otherDevice"));
      }
    }
  }
}

/** An agent has one channel with each messenger. One that was made in a chat stands in no list. */
export async function requireNoneFromChat(client: LocalServerClient, agentId: string, kind: string): Promise<void> {
  // What can't be asked, the device decides when the channel is made.
  const made = await client.getChatCreatedChannel(agentId, kind).catch(() => undefined);
  if (made) throw new Told(t("imChannel:error.madeInChat"));
}
