import { count, filledText, flag, list, record, text, type Reader } from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { isOfficeCustomLayout, isOfficeLayoutPayload } from "../application/layout-wire.ts";
import type { AgentOfficeLayout, TownLayoutCloudPayload } from "../application/layout-wire.ts";
import type { OfficeLayoutList } from "./cloud.ts";

// The offices that one account has made, as this computer knows them. It goes on working without the cloud.

export interface KeptLayout {
  record: AgentOfficeLayout;
  /** The cloud doesn't have it as it is here. */
  isUnsent: boolean;
  /** The cloud has never seen it: its id is ours, until it gets one. */
  isNew: boolean;
}
export interface RemovedLayout {
  id: string;
  revision: number;
  isUnsent: boolean;
}
/** Work that nobody has saved yet. */
export interface KeptDraft {
  /** The layout that is being changed. */
  of: string;
  name: string;
  payload: TownLayoutCloudPayload;
  savedAt: string;
}
export interface Shelf {
  layouts: KeptLayout[];
  removed: RemovedLayout[];
  drafts: KeptDraft[];
  activeId: string;
  isActiveUnsent: boolean;
}
const MOST_REMOVED = 200;

const when =
  <T>(is: (value: unknown) => value is T): Reader<T> =>
  (value) =>
    is(value) ? value : undefined;
const whole = record({
  layouts: list(record({ record: when(isOfficeCustomLayout), isUnsent: flag, isNew: flag })),
  removed: list(record({ id: filledText(200), revision: count, isUnsent: flag })),
  drafts: list(
    record({ of: filledText(200), name: text(400), payload: when(isOfficeLayoutPayload), savedAt: text(40) }),
  ),
  activeId: text(200),
  isActiveUnsent: flag,
});
export const emptyShelf: Shelf = { layouts: [], removed: [], drafts: [], activeId: "", isActiveUnsent: false };

const keyOf = (owner: string) => `${STORAGE_KEYS.agentOfficeLayouts}:${owner}`;

/** What can't be read any more goes aside, where nobody writes over it. */
export function readShelf(owner: string): Shelf {
  const key = keyOf(owner);
  const stored = storage.readObject(key);
  if (stored.kind === "absent") return emptyShelf;
  const shelf = stored.kind === "ok" ? whole(stored.value) : undefined;
  if (shelf) return shelf;
  const damaged = storage.getString(key);
  if (storage.keep(`${key}:damaged`, damaged ?? undefined)) storage.delete(key);
  return emptyShelf;
}
export const writeShelf = (owner: string, shelf: Shelf): boolean => storage.keep(keyOf(owner), shelf);

/** The same content, in whatever order a cloud writes its fields. */
export function contentKey(value: unknown): string {
  return JSON.stringify(value, (_key, part: unknown) =>
    typeof part === "object" && part !== null && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).toSorted(([left], [right]) => (left < right ? -1 : 1)))
      : part,
  );
}
const sameWork = (left: AgentOfficeLayout, right: AgentOfficeLayout) =>
  left.name === right.name &&
  left.source_layout_id === right.source_layout_id &&
  contentKey(left.payload) === contentKey(right.payload);

/** A name with a number behind it that nobody has yet. */
export function freeName(name: string, taken: readonly string[]): string {
  const plain = name.replace(/ \d+$/, "");
  for (let number = 2; ; number++) {
    const end = ` ${number}`;
    const found =
      Array.from(plain)
        .slice(0, 80 - end.length)
        .join("") + end;
    if (!taken.includes(found)) return found;
  }
}
export const localId = (): string => `local-${crypto.randomUUID()}`;

/** What the cloud says, with all that only this computer knows. Both versions of a layout stay when both have changed. */
export function mergedShelf(shelf: Shelf, { layouts: told, activeId }: OfficeLayoutList): { shelf: Shelf; copies: string[] } {
  const names = [...told, ...shelf.layouts.map((kept) => kept.record)].map(({ name }) => name);
  const copies: string[] = [];
  /** Ids that something has changed to. */
  const moved = new Map<string, string>();
  const removedAt = new Map(shelf.removed.map(({ id, revision }) => [id, revision]));
  const theirs = new Map(
    told
      .filter(({ is_system: isSystem, id, revision }) => !isSystem && revision > (removedAt.get(id) ?? 0))
      .map((one) => [one.id, one]),
  );
  const known = new Set(shelf.layouts.map((kept) => kept.record.id));
  const copied = (kept: KeptLayout): KeptLayout => {
    const name = freeName(kept.record.name, names);
    names.push(name);
    copies.push(name);
    const id = localId();
    moved.set(kept.record.id, id);
    return { record: { ...kept.record, id, name }, isUnsent: true, isNew: true };
  };
  const layouts = shelf.layouts.flatMap((kept): KeptLayout[] => {
    const { record: own, isNew, isUnsent } = kept;
    if (isNew) {
      // Its answer got lost: the cloud has it already.
      const made = [...theirs.values()].find((one) => !known.has(one.id) && sameWork(one, own));
      if (!made) return [kept];
      theirs.delete(made.id);
      moved.set(own.id, made.id);
      return [{ record: made, isUnsent: false, isNew: false }];
    }
    const their = theirs.get(own.id);
    theirs.delete(own.id);
    // Deleted elsewhere. What somebody has changed here meanwhile is worth keeping.
    if (!their) return isUnsent ? [copied(kept)] : [];
    const now = { record: their.revision >= own.revision ? their : own, isUnsent: false, isNew: false };
    if (!isUnsent || sameWork(their, own)) return [now];
    return their.revision > own.revision ? [now, copied(kept)] : [kept];
  });
  const idNow = (id: string) => moved.get(id) ?? id;
  const isThere =
    told.some(({ is_system: isSystem, id }) => isSystem && id === activeId) ||
    layouts.some(({ record: { id } }) => id === activeId) ||
    theirs.has(activeId ?? "");
  return {
    copies,
    shelf: {
      ...shelf,
      layouts: [...layouts, ...[...theirs.values()].map((one) => ({ record: one, isUnsent: false, isNew: false }))],
      removed: shelf.removed.slice(-MOST_REMOVED),
      drafts: shelf.drafts.map((draft) => ({ ...draft, of: idNow(draft.of) })),
      activeId: shelf.isActiveUnsent ? idNow(shelf.activeId) : isThere ? activeId! : "",
    },
  };
}

/** A layout under the id and revision that the cloud has given it. */
export function sentLayout(shelf: Shelf, before: KeptLayout, sent: AgentOfficeLayout): Shelf {
  const { id } = before.record;
  const idNow = (own: string) => (own === id ? sent.id : own);
  return {
    ...shelf,
    layouts: shelf.layouts.map((kept) => {
      if (kept.record.id !== id) return kept;
      // Somebody has gone on while it was under way.
      const isSame = contentKey(kept.record) === contentKey(before.record);
      const { name, payload } = kept.record;
      return { record: isSame ? sent : { ...sent, name, payload }, isUnsent: !isSame, isNew: false };
    }),
    drafts: shelf.drafts.map((draft) => ({ ...draft, of: idNow(draft.of) })),
    activeId: idNow(shelf.activeId),
  };
}
