import { createStore, type StoreApi } from "zustand/vanilla";
import { list, optional, type ReadBy, record, text } from "#shared/readers.ts";
import {
  isSameText,
  placeOf,
  type Section,
  type SectionChange,
  SectionChangedError,
  type SectionText,
  textOf,
} from "#src/stores/agent-texts/sections.ts";

const sectionText = record({ title: text(Infinity), body: text(Infinity) });
/** What the user is writing, and the text with which that began. */
const writtenSection = record({ was: optional(sectionText), text: sectionText });
export const writtenSections = list(writtenSection);
type WrittenSection = ReadBy<typeof writtenSection>;

/** One section on the screen. It keeps its edit, wherever the section moves in the list. */
export type Card = {
  id: number;
  /** As it was last read; absent for one that isn't there yet, or no more. */
  stored?: Section;
  edit?: WrittenSection;
  isSaving?: boolean;
  error?: string;
};

type EditorState = { cards: readonly Card[] };
/** Answers the sections as they are after the change. */
type Save = (change: SectionChange) => Promise<readonly Section[]>;

const NEW: SectionText = { title: "", body: "" };
const isBlank = ({ title, body }: SectionText) => !title.trim() && !body.trim();

/** Whether something would be lost with the card. */
const isChanged = ({ edit }: Card): boolean =>
  edit !== undefined && (edit.was ? !isSameText(edit.was, edit.text) : !isBlank(edit.text));

/**
 * The sections that are shown, and what the user is writing in them. Each finished edit is saved by itself; what is
 * written while a save is under way stays open.
 */
export class SectionsEditor {
  readonly store: StoreApi<EditorState> = createStore<EditorState>(() => ({ cards: [] }));
  readonly #save: Save;
  readonly #reasonOf: (error: unknown) => string;
  readonly #saving = new Map<number, Promise<boolean>>();
  #sections: readonly Section[] = [];
  #lastId = 0;

  /** Goes on with the edits that were `left`, in the sections as they are by then. */
  constructor(save: Save, reasonOf: (error: unknown) => string, left: readonly WrittenSection[] = []) {
    this.#save = save;
    this.#reasonOf = reasonOf;
    const cards = left.map((edit): Card => ({ id: ++this.#lastId, edit, ...(edit.was && { stored: edit.was }) }));
    this.store.setState({ cards });
  }

  /** Takes the sections as they are now. Whatever is being written stays, also in what is gone. */
  show(sections: readonly Section[]): void {
    const left = new Set(sections.keys());
    const places = new Map<number, Card>();
    const { cards } = this.store.getState();
    const claim = (card: Card, at: number) => {
      if (!left.delete(at)) return false;
      places.set(at, card);
      return true;
    };
    // Those in which somebody writes choose first.
    const moved = cards
      .filter(({ stored }) => stored !== undefined)
      .toSorted((one, other) => Number(!one.edit) - Number(!other.edit));
    const rest = moved.filter((card) => {
      const at = sections.findIndex((one, place) => left.has(place) && isSameText(one, card.stored!));
      return !claim(card, at);
    });
    for (const card of rest) claim(card, placeOf(card.stored!, this.#sections, sections));
    const shown = sections.map((stored, at): Card => ({ ...(places.get(at) ?? { id: ++this.#lastId }), stored }));
    const ids = new Set(shown.map(({ id }) => id));
    const orphans = cards.filter((card) => card.edit && !ids.has(card.id)).map(({ stored: _gone, ...card }) => card);
    this.#sections = sections;
    this.store.setState({ cards: [...shown, ...orphans] });
  }

  get isDirty(): boolean {
    return this.written.length > 0;
  }

  /** What isn't saved yet. */
  get written(): readonly WrittenSection[] {
    return this.store.getState().cards.flatMap((card) => (isChanged(card) && card.edit) || []);
  }

  begin(id: number): void {
    this.#change(id, (card) => {
      const text = textOf(card.stored ?? NEW);
      return { ...card, edit: card.edit ?? { was: text, text } };
    });
  }

  /** A new section, which is there once it is saved. */
  add(): void {
    const { cards } = this.store.getState();
    if (cards.some(({ edit }) => edit && !edit.was && isBlank(edit.text))) return;
    this.store.setState({ cards: [...cards, { id: ++this.#lastId, edit: { text: NEW } }] });
  }

  write(id: number, part: Partial<SectionText>): void {
    this.#change(id, (card) =>
      card.edit ? { ...card, edit: { ...card.edit, text: { ...card.edit.text, ...part } } } : card,
    );
  }

  cancel(id: number): void {
    this.#change(id, ({ edit: _edit, error: _error, ...card }) => (card.stored ? card : undefined));
  }

  /** Saves one edit, and closes it if nothing was written meanwhile. False when it couldn't be saved. */
  async done(id: number): Promise<boolean> {
    // One that is under way is waited for, and then what still differs is saved.
    if (this.#saving.has(id) && !(await this.#saving.get(id))) return false;
    const card = this.#card(id);
    if (!card?.edit) return true;
    if (!isChanged(card)) {
      this.cancel(id);
      return true;
    }
    const saving = this.#saving.get(id) ?? this.#store(id, card.edit, card.stored);
    this.#saving.set(id, saving);
    return saving;
  }

  /** Saves all that is being written. */
  async saveAll(): Promise<boolean> {
    const open = this.store.getState().cards.filter(({ edit }) => edit);
    const saved = await Promise.all(open.map(({ id }) => this.done(id)));
    if (!saved.every(Boolean)) return false;
    return this.isDirty ? this.saveAll() : true;
  }

  /** Fails when the agent has written in the section since the user has seen it, as it is in this card. */
  async remove({ id, stored: seen }: Card): Promise<void> {
    const stored = this.#card(id)?.stored;
    if (!stored) return this.cancel(id);
    if (seen && !isSameText(seen, stored)) throw new SectionChangedError();
    this.#change(id, (card) => ({ ...card, isSaving: true }));
    try {
      const left = await this.#save({ was: textOf(stored), seen: this.#sections });
      this.#change(id, () => undefined);
      this.show(left);
    } finally {
      this.#change(id, ({ isSaving: _over, ...card }) => card);
    }
    return undefined;
  }

  async #store(id: number, { was, text }: NonNullable<Card["edit"]>, shown: Section | undefined): Promise<boolean> {
    this.#change(id, ({ error: _before, ...card }) => ({ ...card, isSaving: true }));
    try {
      const sections = await this.#save({
        ...(was && { was }),
        ...(shown && { shown }),
        now: text,
        seen: this.#sections,
      });
      this.#change(id, ({ edit, ...card }) => {
        const isOver = !edit || isSameText(edit.text, text);
        return { ...card, stored: text, ...(!isOver && { edit: { was: text, text: edit.text } }) };
      });
      this.show(sections);
      return true;
    } catch (error) {
      console.warn("[agents] a section couldn't be saved:", error);
      this.#change(id, (card) => ({ ...card, error: this.#reasonOf(error) }));
      return false;
    } finally {
      this.#saving.delete(id);
      this.#change(id, ({ isSaving: _over, ...card }) => card);
    }
  }

  #card(id: number): Card | undefined {
    return this.store.getState().cards.find((card) => card.id === id);
  }

  #change(id: number, change: (card: Card) => Card | undefined): void {
    this.store.setState(({ cards }) => ({
      cards: cards.flatMap((card) => (card.id === id ? (change(card) ?? []) : card)),
    }));
  }
}
