import { storage } from "#src/utils/storage/index.ts";
import { sessionKey, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { Listeners } from "#shared/listeners.ts";
import { TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import { officeCloud } from "./cloud.ts";
import { exchange } from "./exchange.ts";
import {
  emptyShelf,
  freeName,
  ownLayouts,
  readShelf,
  withDraftAside,
  withoutLayout,
  withSaved,
  workKey,
  writeShelf,
  type KeptDraft,
  type SavedOffice,
  type Shelf,
} from "./shelf.ts";

const RETRY_MS = 20_000;
const DRAFT_RETRY_MS = 5000;

export interface OfficeLayoutsState extends Shelf {
  /** The cloud has answered since the sign-in. */
  isKnown: boolean;
  /** Something made here isn't in the cloud yet. */
  isWaiting: boolean;
  /** This computer has no room left: what one makes is only in this window until it is sent. */
  isFull: boolean;
  /** The cloud takes no further layouts of this account. */
  isLimited: boolean;
  /** Names under which versions were kept that somebody changed elsewhere, too. */
  copies: readonly string[];
  /** The same for changes to an office that may no longer be changed. */
  separated: readonly string[];
}
/** The account's offices. Whatever one does holds at once, here; the cloud hears of it as soon as it can. */
export class OfficeLayouts {
  readonly #changed = new Listeners();
  #owner = "";
  #session = "";
  #state: OfficeLayoutsState = OfficeLayouts.#of(emptyShelf);
  #sending: Promise<void> | undefined;
  #isOwed = false;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #refusals = 0;
  #users = 0;
  #leave: (() => void) | undefined;

  static #of(shelf: Shelf): OfficeLayoutsState {
    const nothing = { isKnown: false, isWaiting: false, isFull: false, isLimited: false, copies: [], separated: [] };
    return { ...shelf, ...nothing };
  }

  get = (): OfficeLayoutsState => this.#state;
  /** The first listener opens the shelf, the last one closes it. */
  subscribe = (listener: () => void): (() => void) => {
    if (this.#users++ === 0) this.#open();
    const end = this.#changed.add(listener);
    return () => {
      end();
      if (--this.#users === 0) this.#close();
    };
  };

  #open(): void {
    const begin = () => {
      this.#owner = tokenStorage.getUserSub() ?? "";
      this.#session = sessionKey();
      // Nobody waits for an answer that another account is owed.
      this.#sending = undefined;
      this.#set(OfficeLayouts.#of(this.#owner ? readShelf(this.#owner) : emptyShelf));
      this.sync();
    };
    const online = () => this.sync();
    const leaveEpoch = subscribeSessionEpochBoundary(begin);
    window.addEventListener("online", online);
    this.#leave = () => {
      leaveEpoch();
      window.removeEventListener("online", online);
    };
    // Whoever subscribes is in the middle of drawing.
    queueMicrotask(begin);
  }
  #close(): void {
    this.#leave?.();
    clearTimeout(this.#retry);
  }

  #set(change: Partial<OfficeLayoutsState>): void {
    this.#state = { ...this.#state, ...change };
    const { layouts, removed, isActiveUnsent } = this.#state;
    this.#state.isWaiting = isActiveUnsent || [...layouts, ...removed].some(({ isUnsent }) => isUnsent);
    this.#changed.tell();
  }
  #change(change: (shelf: Shelf) => Partial<Shelf>): boolean {
    const { layouts, removed, drafts, activeId, isActiveUnsent } = this.#state;
    const shelf = { layouts, removed, drafts, activeId, isActiveUnsent };
    const next = { ...shelf, ...change(shelf) };
    const isKept = this.#owner !== "" && writeShelf(this.#owner, next);
    this.#set({ ...next, isFull: !isKept });
    return isKept;
  }

  /** Undefined when there are as many layouts as an account may have. */
  save(office: SavedOffice): string | undefined {
    const { layouts } = this.#state;
    const known = layouts.find(({ record }) => record.id === office.id);
    const { copyOf } = known ?? {};
    // What the work began from has become this copy meanwhile.
    const isInCopy = copyOf !== undefined && copyOf.key === office.basis;
    if (known && office.basis !== undefined && !isInCopy && workKey(known.record) !== office.basis) {
      // Another computer has changed it since the work began: both versions stay.
      const name = this.freeName(office.name);
      const beside = this.save({ ...office, id: undefined, name });
      if (beside !== undefined) this.#set({ copies: [...this.#state.copies, name] });
      return beside;
    }
    if (!known && ownLayouts({ layouts }).length >= TOWN_LAYOUT_LIMITS.customLayoutsPerAccount) return undefined;
    const name = isInCopy && office.name === copyOf.name ? known!.record.name : office.name;
    this.#change((shelf) => withSaved(shelf, { ...office, name }, new Date().toISOString()));
    this.sync();
    return this.#state.activeId;
  }

  #holders = 0;
  /** While somebody furnishes an office, no other computer puts another one under their hands. */
  hold(): () => void {
    this.#holders++;
    return () => {
      if (--this.#holders === 0 && this.#users) this.sync();
    };
  }

  activate(id: string): void {
    if (id === this.#state.activeId) return;
    this.#change(() => ({ activeId: id, isActiveUnsent: true }));
    this.sync();
  }

  freeName(name: string): string {
    return freeName(
      name,
      this.#state.layouts.map((kept) => kept.record.name),
    );
  }

  remove(id: string): void {
    this.#change((shelf) => withoutLayout(shelf, id));
    this.sync();
  }

  #draftRetry: ReturnType<typeof setTimeout> | undefined;
  /** Undefined once the work is saved or thrown away. A computer without room is asked again, until it has some. */
  keepDraft(of: string, draft: Omit<KeptDraft, "of" | "savedAt"> | undefined): void {
    clearTimeout(this.#draftRetry);
    const isKept = this.#change(({ drafts }) => ({
      drafts: [
        ...drafts.filter((one) => one.of !== of || one.asStored !== undefined),
        ...(draft ? [{ ...draft, of, savedAt: new Date().toISOString() }] : []),
      ],
    }));
    if (!isKept && draft) this.#draftRetry = setTimeout(() => this.keepDraft(of, draft), DRAFT_RETRY_MS);
  }

  /** The name under which it is kept from now on. Without a place in the cloud it waits here. */
  setAside(draft: KeptDraft): string {
    this.#change((shelf) => withDraftAside(shelf, draft, new Date().toISOString()));
    this.sync();
    return this.#state.layouts.at(-1)!.record.name;
  }

  /** Whoever was told of copies has read it. */
  forgetCopies(): void {
    this.#set({ copies: [], separated: [] });
  }

  /** One at a time; whoever asks meanwhile gets one more run. */
  sync(): void {
    if (!this.#owner) return;
    if (this.#sending) {
      this.#isOwed = true;
      return;
    }
    clearTimeout(this.#retry);
    this.#isOwed = false;
    const sending = this.#sync()
      .catch((error: unknown) => {
        console.warn("[agent-office] the cloud hasn't taken the layouts:", error);
        if (this.#users && this.#sending === sending) this.#retry = setTimeout(() => this.sync(), RETRY_MS);
      })
      .finally(() => {
        if (this.#sending !== sending) return;
        this.#sending = undefined;
        if (this.#isOwed && this.#users) this.sync();
      });
    this.#sending = sending;
  }

  async #sync(): Promise<void> {
    const session = this.#session;
    const isOurs = () => session === sessionKey() && session === this.#session;
    const shelf = {
      get: this.get,
      change: (change: (shelf: Shelf) => Partial<Shelf>) => this.#change(change),
      isKept: storage.onDisk,
      isOurs,
      isHeld: () => this.#holders > 0,
    };
    const { copies, separated, isOwed, isLimited } = await exchange(shelf, officeCloud);
    if (!isOurs()) return;
    const { copies: before, separated: apart } = this.#state;
    this.#set({ isKnown: true, isLimited, copies: [...before, ...copies], separated: [...apart, ...separated] });
    this.#refusals = isOwed ? this.#refusals + 1 : 0;
    // A cloud that goes on refusing is asked later.
    if (this.#refusals > 3) throw new Error("The cloud goes on refusing");
    this.#isOwed ||= isOwed;
  }
}
export const officeLayouts = new OfficeLayouts();
