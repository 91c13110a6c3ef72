import { createStore, type StoreApi } from "zustand/vanilla";
import { type ReadBy, record, text } from "#shared/readers.ts";

/** What the user has written, and the text with which that began. */
export const writtenText = record({ was: text(Infinity), text: text(Infinity) });
type WrittenText = ReadBy<typeof writtenText>;

type TextEditState = {
  edit?: WrittenText | undefined;
  isSaving: boolean;
  error: string;
};

/** One text that the user edits. What is written while it is saved stays, and is saved the next time. */
export class TextEdit {
  readonly store: StoreApi<TextEditState> = createStore<TextEditState>(() => ({ isSaving: false, error: "" }));
  readonly #send: (was: string, now: string) => Promise<unknown>;
  readonly #reasonOf: (error: unknown) => string;
  #saving: Promise<boolean> | undefined;

  /** Goes on with the edit that was `left`. */
  constructor(
    send: (was: string, now: string) => Promise<unknown>,
    reasonOf: (error: unknown) => string,
    left?: WrittenText,
  ) {
    this.#send = send;
    this.#reasonOf = reasonOf;
    this.store.setState({ edit: left });
  }

  /** What isn't saved yet. */
  get written(): WrittenText | undefined {
    const { edit } = this.store.getState();
    return edit && edit.text !== edit.was ? edit : undefined;
  }

  get isDirty(): boolean {
    return this.written !== undefined;
  }

  write(stored: string, text: string): void {
    this.store.setState(({ edit }) => ({ edit: { was: edit?.was ?? stored, text } }));
  }

  /** False when it couldn't be saved; then the text stays, with the reason. */
  async save(): Promise<boolean> {
    if (this.#saving && !(await this.#saving)) return false;
    if (!this.isDirty) return true;
    this.#saving ??= this.#store().finally(() => {
      this.#saving = undefined;
    });
    return this.#saving;
  }

  async #store(): Promise<boolean> {
    const { was, text } = this.store.getState().edit!;
    this.store.setState({ isSaving: true, error: "" });
    try {
      await this.#send(was, text);
      this.store.setState(({ edit }) => ({
        edit: edit && edit.text !== text ? { was: text, text: edit.text } : undefined,
      }));
      return true;
    } catch (error) {
      console.warn("[agents] a text couldn't be saved:", error);
      this.store.setState({ error: this.#reasonOf(error) });
      return false;
    } finally {
      this.store.setState({ isSaving: false });
    }
  }
}
