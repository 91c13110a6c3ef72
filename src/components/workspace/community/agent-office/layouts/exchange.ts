import type { AgentOfficeLayout } from "../application/layout-wire.ts";
import type { OfficeLayoutContent, OfficeLayoutList, OfficeLayoutRefusal } from "./cloud.ts";
import { mergedShelf, sentLayout, withOwnCopy, workKey, type KeptLayout, type Shelf } from "./shelf.ts";

/** The cloud has done what it was asked, and says so in words that nobody here knows. */
export class StrangeAnswer extends Error {}

export interface OfficeCloud {
  list(): Promise<OfficeLayoutList>;
  create(content: OfficeLayoutContent): Promise<AgentOfficeLayout>;
  update(id: string, revision: number, content: OfficeLayoutContent): Promise<AgentOfficeLayout>;
  activate(id: string): Promise<unknown>;
  remove(id: string, revision: number): Promise<unknown>;
  /** Undefined for everything that another try may cure. */
  refusalOf(error: unknown): OfficeLayoutRefusal;
}
export interface SharedShelf {
  get(): Shelf;
  change(change: (shelf: Shelf) => Partial<Shelf>): void;
  /** Settles when a later start would know all of it. */
  isKept(): Promise<void>;
  /** False once another account is signed in: nothing of this one is touched any more. */
  isOurs(): boolean;
  /** The office in use stays the one in use, whatever was chosen elsewhere. */
  isHeld(): boolean;
}
export interface Exchanged {
  /** Names under which versions were kept that somebody changed elsewhere, too. */
  copies: string[];
  /** The same for changes to an office that may no longer be changed. */
  separated: string[];
  /** Something was refused that a new list explains. */
  isOwed: boolean;
  isLimited: boolean;
}

/** Cloud and shelf become the same. Throws where only time can help. */
export async function exchange(shelf: SharedShelf, cloud: OfficeCloud): Promise<Exchanged> {
  const result: Exchanged = { copies: [], separated: [], isOwed: false, isLimited: false };
  // A list first: it tells what became of answers that got lost, and what others have changed.
  const told = await cloud.list();
  if (!shelf.isOurs()) return result;
  shelf.change((now) => {
    const merged = mergedShelf(now, told, shelf.isHeld());
    result.copies = merged.copies;
    return merged.shelf;
  });
  const refused = (error: unknown) => {
    const why = cloud.refusalOf(error);
    if (why === undefined) throw error;
    if (why === "limit") result.isLimited = true;
    else result.isOwed = true;
    return why;
  };
  for (const { id, revision } of shelf.get().removed.filter(({ isUnsent }) => isUnsent)) {
    const why = await cloud.remove(id, revision).then(() => undefined, refused);
    if (!shelf.isOurs()) return result;
    shelf.change(({ removed }) => ({
      removed:
        why === "stale"
          ? // Somebody has worked on it since: it comes back.
            removed.filter((one) => one.id !== id)
          : removed.map((one) => (one.id === id ? { ...one, isUnsent: false } : one)),
    }));
  }
  for (const { record } of shelf.get().layouts.filter(({ isUnsent }) => isUnsent)) {
    const isThis = (one: KeptLayout) => one.record.id === record.id;
    // Written down first: whoever is killed now finds out later what has become of it.
    shelf.change(({ layouts }) => ({
      layouts: layouts.map((one) => (isThis(one) ? { ...one, tried: workKey(one.record) } : one)),
    }));
    await shelf.isKept();
    if (!shelf.isOurs()) return result;
    const kept = shelf.get().layouts.find(isThis);
    if (!kept) continue;
    const separate = () =>
      shelf.change((now) => {
        const apart = withOwnCopy(now, record.id);
        if (apart) result.separated.push(apart.name);
        return apart?.shelf ?? {};
      });
    if (!kept.record.editable) {
      result.isOwed = true;
      separate();
      continue;
    }
    const { layouts, removed } = shelf.get();
    const known = new Set([...layouts.map((one) => one.record.id), ...removed.map(({ id }) => id)]);
    const sent = await send(kept, known, cloud).catch((error: unknown) => {
      if (!(error instanceof StrangeAnswer)) {
        if (refused(error) === "fixed" && shelf.isOurs()) separate();
        return undefined;
      }
      if (!kept.isNew) throw error;
      // It is there, as whatever: made again, it would soon take up all places. A new list tells more.
      result.isOwed = true;
      if (shelf.isOurs())
        shelf.change(({ layouts: now }) => ({
          layouts: now.map((one) =>
            isThis(one) && workKey(one.record) === workKey(kept.record) ? { ...one, isUnsent: false } : one,
          ),
        }));
      return undefined;
    });
    if (!shelf.isOurs()) return result;
    if (!sent) continue;
    shelf.change((now) => {
      const isThere = now.layouts.some(({ record }) => record.id === kept.record.id);
      if (isThere) return sentLayout(now, kept, sent);
      // Deleted while it was under way.
      result.isOwed = true;
      const removed = now.removed.filter(({ id }) => id !== kept.record.id);
      return { removed: [...removed, { id: sent.id, revision: sent.revision, isUnsent: true }] };
    });
  }
  const { isActiveUnsent, activeId, layouts } = shelf.get();
  const isKnown = !layouts.some(({ record, isNew }) => isNew && record.id === activeId);
  if (!isActiveUnsent || !isKnown || !activeId) return result;
  const why = await cloud.activate(activeId).then(() => undefined, refused);
  if (shelf.isOurs() && why === undefined)
    shelf.change((now) => ({ isActiveUnsent: now.isActiveUnsent && now.activeId !== activeId }));
  return result;
}

/** Whoever believed an answer about another layout would put that one in this one's place. */
async function send(
  { record: { id, revision, name, payload, source_layout_id: sourceId, is_system: isSystem }, isNew }: KeptLayout,
  known: ReadonlySet<string>,
  cloud: OfficeCloud,
): Promise<AgentOfficeLayout> {
  const content = { name, payload, sourceId };
  const sent = await (isNew ? cloud.create(content) : cloud.update(id, revision, content));
  const isIts = sent.is_system === isSystem && (isNew ? !known.has(sent.id) : sent.id === id);
  if (!isIts) throw new StrangeAnswer("The cloud has answered for another layout");
  return sent;
}
