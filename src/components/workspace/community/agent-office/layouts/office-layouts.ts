import { getSessionEpoch, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { Listeners } from "#src/utils/listeners.ts";
import { TOWN_LAYOUT_LIMITS } from "../domain/dimensions.ts";
import type { AgentOfficeLayout, TownLayoutCloudPayload } from "../application/layout-wire.ts";
import * as cloud from "./cloud.ts";
import {
  emptyShelf,
  freeName,
  localId,
  mergedShelf,
  readShelf,
  sentLayout,
  writeShelf,
  type KeptDraft,
  type KeptLayout,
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
}
export interface SavedOffice {
  /** Undefined for a new layout. */
  id: string | undefined;
  name: string;
  payload: TownLayoutCloudPayload;
  sourceId: string;
}

/** The account's offices. Whatever one does holds at once, here; the cloud hears of it as soon as it can. */
export class OfficeLayouts {
  readonly #changed = new Listeners<[]>();
  #owner = "";
  #epoch = "";
  #state: OfficeLayoutsState = OfficeLayouts.#of(emptyShelf);
  #sending: Promise<void> | undefined;
  #isOwed = false;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #refusedAt: number | undefined;
  #users = 0;
  #leave: (() => void) | undefined;

  static #of(shelf: Shelf): OfficeLayoutsState {
    return { ...shelf, isKnown: false, isWaiting: false, isFull: false, isLimited: false, copies: [] };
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
      this.#epoch = getSessionEpoch();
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
  save({ id, name, payload, sourceId }: SavedOffice): string | undefined {
    const { layouts } = this.#state;
    const known = layouts.find((kept) => kept.record.id === id);
    if (!known && layouts.length >= TOWN_LAYOUT_LIMITS.customLayoutsPerAccount) return undefined;
    const now = new Date().toISOString();
    const fresh: AgentOfficeLayout = {
      id: localId(),
      name,
      source_layout_id: sourceId,
      is_system: false,
      is_default: false,
      deletable: true,
      editable: true,
      schema_version: 1,
      payload,
      revision: 1,
      created_at: now,
      updated_at: now,
    };
    const record = known ? { ...known.record, name, payload, updated_at: now } : fresh;
    const kept: KeptLayout = { record, isUnsent: true, isNew: known?.isNew ?? true };
    this.#change((shelf) => ({
      layouts: known ? shelf.layouts.map((one) => (one === known ? kept : one)) : [...shelf.layouts, kept],
      activeId: record.id,
      isActiveUnsent: shelf.isActiveUnsent || shelf.activeId !== record.id,
    }));
    this.sync();
    return record.id;
  }

  activate(id: string): void {
    if (id === this.#state.activeId) return;
    this.#change(() => ({ activeId: id, isActiveUnsent: true }));
    this.sync();
  }

  rename(id: string, name: string): void {
    this.#change(({ layouts }) => ({
      layouts: layouts.map((kept) =>
        kept.record.id === id ? { ...kept, record: { ...kept.record, name }, isUnsent: true } : kept,
      ),
    }));
    this.sync();
  }

  freeName(name: string): string {
    return freeName(
      name,
      this.#state.layouts.map((kept) => kept.record.name),
    );
  }

  remove(id: string): void {
    const kept = this.#state.layouts.find((one) => one.record.id === id);
    if (!kept) return;
    this.#change((shelf) => ({
      layouts: shelf.layouts.filter((one) => one !== kept),
      drafts: shelf.drafts.filter(({ of }) => of !== id),
      // One that is just being sent gets its id later; it is taken back then.
      removed: [...shelf.removed, { id, revision: kept.record.revision, isUnsent: !kept.isNew }],
      ...(shelf.activeId === id && { activeId: "", isActiveUnsent: shelf.isActiveUnsent && kept.isNew }),
    }));
    this.sync();
  }

  #draftRetry: ReturnType<typeof setTimeout> | undefined;
  /** Undefined once the work is saved or thrown away. A computer without room is asked again, until it has some. */
  keepDraft(of: string, draft: Omit<KeptDraft, "of" | "savedAt"> | undefined): void {
    clearTimeout(this.#draftRetry);
    const isKept = this.#change(({ drafts }) => ({
      drafts: [
        ...drafts.filter((one) => one.of !== of),
        ...(draft ? [{ ...draft, of, savedAt: new Date().toISOString() }] : []),
      ],
    }));
    if (!isKept && draft) this.#draftRetry = setTimeout(() => this.keepDraft(of, draft), DRAFT_RETRY_MS);
  }

  /** Whoever was told of copies has read it. */
  forgetCopies(): void {
    this.#set({ copies: [] });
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
    this.#sending = this.#sync()
      .catch((error: unknown) => {
        console.warn("[agent-office] the cloud hasn't taken the layouts:", error);
        if (this.#users) this.#retry = setTimeout(() => this.sync(), RETRY_MS);
      })
      .finally(() => {
        this.#sending = undefined;
        if (this.#isOwed) this.sync();
      });
  }

  async #sync(): Promise<void> {
    const epoch = this.#epoch;
    const isOurs = () => epoch === getSessionEpoch() && epoch === this.#epoch;
    // A list first: it tells what became of answers that got lost, and what others have changed.
    const told = await cloud.listAgentOfficeLayouts();
    if (!isOurs()) return;
    const { shelf, copies } = mergedShelf(this.#state, told);
    this.#change(() => shelf);
    this.#set({ isKnown: true, copies: [...this.#state.copies, ...copies] });
    for (const gone of this.#state.removed.filter(({ isUnsent }) => isUnsent)) {
      if (!(await this.#delete(gone.id, gone.revision)) || !isOurs()) return;
      this.#change(({ removed }) => ({
        removed: removed.map((one) => (one.id === gone.id ? { ...one, isUnsent: false } : one)),
      }));
    }
    for (const kept of this.#state.layouts.filter(({ isUnsent }) => isUnsent)) {
      const sent = await this.#send(kept);
      if (!isOurs()) return;
      if (!sent) continue;
      const isGone = !this.#state.layouts.some(({ record }) => record.id === kept.record.id);
      if (isGone && kept.isNew)
        this.#change(({ removed }) => ({
          removed: [...removed, { id: sent.id, revision: sent.revision, isUnsent: true }],
        }));
      this.#change((now) => sentLayout(now, kept, sent));
    }
    const { isActiveUnsent, activeId, layouts } = this.#state;
    const isSent = !layouts.some(({ record, isNew }) => isNew && record.id === activeId);
    if (!isActiveUnsent || !isSent || !activeId) return;
    await cloud.setActiveAgentOfficeLayout(activeId);
    if (isOurs() && this.#state.activeId === activeId) this.#change(() => ({ isActiveUnsent: false }));
  }

  /** False when the next list has to tell what is true. */
  async #delete(id: string, revision: number): Promise<boolean> {
    try {
      await cloud.deleteAgentOfficeLayout(id, revision);
    } catch (error) {
      const why = cloud.refusalOf(error);
      if (why === undefined) throw error;
      if (why !== "stale") return true;
      // Somebody has worked on it since: it comes back.
      this.#change(({ removed }) => ({ removed: removed.filter((one) => one.id !== id) }));
      this.#isOwed = true;
      return false;
    }
    return true;
  }

  async #send({ record, isNew }: KeptLayout): Promise<AgentOfficeLayout | undefined> {
    const { id, name, payload, source_layout_id: sourceId, revision } = record;
    try {
      const sent = isNew
        ? await cloud.createAgentOfficeLayout({ name, payload, sourceId })
        : await cloud.updateAgentOfficeLayout(id, revision, { name, payload, sourceId });
      this.#refusedAt = undefined;
      this.#set({ isLimited: false });
      return sent;
    } catch (error) {
      const why = cloud.refusalOf(error);
      if (why === undefined) throw error;
      if (why === "limit") {
        this.#set({ isLimited: true });
        return undefined;
      }
      // The list tells what has changed, and both versions are kept. One that says the same again is asked later.
      if (this.#refusedAt === revision) throw error;
      this.#refusedAt = revision;
      this.#isOwed = true;
      return undefined;
    }
  }
}
export const officeLayouts = new OfficeLayouts();
