import { captureDraftScope, getDraft, useDraftStore } from "./index.ts";

/**
 * A text that is kept as an unsent message is. It stays with the account and the device for which it was begun, also when
 * its user signs in again or chooses another device meanwhile.
 */
export class KeptText {
  readonly #name: string;
  readonly #begun = captureDraftScope();

  constructor(name: string) {
    this.#name = name;
  }

  get text(): string {
    return getDraft(this.#name, this.#scope());
  }

  write(text: string): void {
    if (text !== this.text) useDraftStore.getState().setDraft(this.#name, text, this.#scope(), true);
  }

  #scope() {
    return { ...this.#begun, sessionEpoch: captureDraftScope().sessionEpoch };
  }
}
