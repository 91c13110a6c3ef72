import { cut } from "#shared/cut.ts";
import { count, filledText, flag, isRecord, list, optional, record, text, type Reader } from "#shared/readers.ts";
import { shortHash } from "#src/utils/short-hash.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { isOfficeLayout, isOfficeLayoutPayload } from "../application/layout-wire.ts";
import type { AgentOfficeLayout, TownLayoutCloudPayload } from "../application/layout-wire.ts";
import type { OfficeLayoutList } from "./cloud.ts";

// The offices of one account, with those that come with the house, as this computer knows them. It goes on working
// without the cloud.

interface Kept {
  /** Another version has written it, and will find it again as it is stored: this one only knows that it is there. */
  asStored?: unknown;
}
export interface KeptLayout extends Kept {
  record: AgentOfficeLayout;
  /** The cloud doesn't have it as it is here. */
  isUnsent: boolean;
  /** The cloud has never seen it: its id is ours, until it gets one. */
  isNew: boolean;
  /** What was sent last. Until the cloud answers, nobody knows whether it has it. */
  tried?: string | undefined;
  /** Only its name is known: what is in it was written by another version. It is never sent. */
  isUnreadable?: boolean | undefined;
  /** It stands beside another computer's version. This is how it was called before, and its `workKey` of then. */
  copyOf?: { name: string; key: string } | undefined;
}
export interface RemovedLayout {
  id: string;
  revision: number;
  isUnsent: boolean;
  tried?: string | undefined;
}
/** Work that nobody has saved yet. */
export interface KeptDraft extends Kept {
  /** The layout that is being changed. */
  of: string;
  name: string;
  payload: TownLayoutCloudPayload;
  savedAt: string;
  /** The `workKey` of the office as it was when the work began. */
  basis?: string | undefined;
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
const readLayout = record({
  record: when(isOfficeLayout),
  isUnsent: flag,
  isNew: flag,
  tried: optional(text(100)),
  isUnreadable: optional(flag),
  copyOf: optional(record({ name: text(400), key: text(100) })),
});
const readDraft = record({
  of: filledText(200),
  name: text(400),
  payload: when(isOfficeLayoutPayload),
  savedAt: text(40),
  basis: optional(text(100)),
});
const readRemoved = list(record({ id: filledText(200), revision: count, isUnsent: flag, tried: optional(text(100)) }));
export const emptyShelf: Shelf = { layouts: [], removed: [], drafts: [], activeId: "", isActiveUnsent: false };

const asOwn = { is_system: false, is_default: false, deletable: true, editable: true, schema_version: 1 } as const;
const noContent: TownLayoutCloudPayload = { schema_version: 1, objects: [], rugs: [], lights: [] };
/** What can be known of a layout whose content can't be read: enough to show its name, and to delete it. */
export const namedOnly = (row: unknown, id: string): AgentOfficeLayout => {
  const { name, revision } = isRecord(row) ? row : {};
  return {
    ...asOwn,
    id,
    name: typeof name === "string" && name.trim() ? cut(name, 80) : id,
    editable: false,
    payload: noContent,
    revision: Number.isSafeInteger(revision) && Number(revision) > 0 ? Number(revision) : 1,
    created_at: "",
    updated_at: "",
  };
};
const idIn = (stored: unknown): unknown => {
  const own = isRecord(stored) ? stored["record"] : undefined;
  return isRecord(own) ? own["id"] : undefined;
};
function strangeLayout(stored: unknown): KeptLayout[] {
  const { record: own, isUnsent, isNew } = isRecord(stored) ? stored : {};
  // Of those that the cloud has it tells again.
  if (isUnsent === false && isNew === false) return [];
  // The cloud may have an older version of it, which goes by its id.
  const id = `local-${shortHash(contentKey(stored))}`;
  return [{ record: namedOnly(own, id), isUnsent: false, isNew: true, isUnreadable: true, asStored: stored }];
}
const strangeDraft = (stored: unknown): KeptDraft => {
  const of = isRecord(stored) ? stored["of"] : undefined;
  return { of: typeof of === "string" ? of : "", name: "", payload: noContent, savedAt: "", asStored: stored };
};

const keyOf = (owner: string) => `${STORAGE_KEYS.agentOfficeLayouts}:${owner}`;

/** A text that can't be read at all goes aside, where neither a later one nor what is stored next takes its place. */
function putAside(key: string): void {
  const damaged = storage.getString(key) ?? "";
  const first = `${key}:damaged`;
  const isTaken = storage.contains(first) && storage.getString(first) !== damaged;
  const place = isTaken ? `${first}:${shortHash(damaged)}` : first;
  if (storage.keep(place, damaged)) return storage.delete(key);
  // On a full disk there is room for one of both.
  storage.delete(key);
  storage.keep(place, damaged);
}

export function readShelf(owner: string): Shelf {
  const key = keyOf(owner);
  const stored = storage.readObject(key);
  if (stored.kind === "absent") return emptyShelf;
  const value = stored.kind === "ok" && isRecord(stored.value) ? stored.value : {};
  const { layouts, drafts, removed, activeId, isActiveUnsent } = value;
  if (!Array.isArray(layouts) || !Array.isArray(drafts)) {
    putAside(key);
    return emptyShelf;
  }
  const kept = layouts.flatMap((row): KeptLayout[] => {
    const read = readLayout(row);
    return read ? [read] : strangeLayout(row);
  });
  const chosen = text(200)(activeId) ?? "";
  const active =
    kept.find(({ record: { id } }) => id === chosen) ?? kept.find(({ asStored }) => idIn(asStored) === chosen);
  const whole = kept.reduce<Shelf>(withLayoutBack, {
    ...emptyShelf,
    removed: readRemoved(removed) ?? [],
    activeId: active?.record.id ?? chosen,
    isActiveUnsent: isActiveUnsent === true,
  });
  return drafts.map((row): KeptDraft => readDraft(row) ?? strangeDraft(row)).reduce(withDraftBack, whole);
}
/** Another version may have had it to itself for a while, and something else may go by its id since. */
function withLayoutBack(shelf: Shelf, kept: KeptLayout): Shelf {
  const { record: own, isUnsent } = kept;
  if (!shelf.layouts.some(({ record: { id } }) => id === own.id))
    return { ...shelf, layouts: [...shelf.layouts, kept] };
  const { id: of, name, payload, updated_at: savedAt } = own;
  return isUnsent ? withDraftAside(shelf, { of, name, payload, savedAt }, savedAt) : shelf;
}
function withDraftBack(shelf: Shelf, draft: KeptDraft): Shelf {
  const isTaken = !draft.asStored && shelf.drafts.some(({ of, asStored }) => of === draft.of && !asStored);
  return isTaken ? withDraftAside(shelf, draft, draft.savedAt) : { ...shelf, drafts: [...shelf.drafts, draft] };
}

export function writeShelf(owner: string, shelf: Shelf): boolean {
  const { layouts, drafts, activeId } = shelf;
  const isStrange = ({ asStored }: Kept) => asStored !== undefined;
  const active = layouts.find((kept) => isStrange(kept) && kept.record.id === activeId);
  const storedId = active && idIn(active.asStored);
  return storage.keep(keyOf(owner), {
    ...shelf,
    activeId: typeof storedId === "string" ? storedId : activeId,
    // Last, so that they give way to what goes by their id meanwhile.
    layouts: [
      ...layouts.filter((kept) => !isStrange(kept)),
      ...layouts.filter(isStrange).map(({ asStored }) => asStored),
    ],
    drafts: [
      ...drafts.filter((draft) => !isStrange(draft)),
      ...drafts.filter(isStrange).map(({ of, asStored }) => (isRecord(asStored) ? { ...asStored, of } : asStored)),
    ],
  });
}

/** The same content, in whatever order a cloud writes its fields. */
export function contentKey(value: unknown): string {
  return JSON.stringify(value, (_key, part: unknown) =>
    typeof part === "object" && part !== null && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).toSorted(([left], [right]) => (left < right ? -1 : 1)))
      : part,
  );
}
export const workKey = ({ name, payload }: AgentOfficeLayout) => shortHash(contentKey([name, payload]));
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
/** What was left unsaved in an office, as far as this version can open it. */
export const draftOf = ({ drafts }: Pick<Shelf, "drafts">, id: string): KeptDraft | undefined =>
  drafts.find(({ of, asStored }) => of === id && asStored === undefined);
/** The account's own ones: they alone count, and can be deleted. */
export const ownLayouts = ({ layouts }: Pick<Shelf, "layouts">): KeptLayout[] =>
  layouts.filter(({ record }) => !record.is_system);
/** Not every cloud says in each answer where a layout comes from. */
export const withSource = (layout: AgentOfficeLayout, sourceId: string | undefined): AgentOfficeLayout =>
  sourceId && !layout.source_layout_id ? { ...layout, source_layout_id: sourceId } : layout;

const localId = (): string => `local-${crypto.randomUUID()}`;
const isLocal = (id: string) => id.startsWith("local-");

/** What one may do with an office changes without a new version of it. */
function withRights(kept: KeptLayout, { editable, deletable, is_default }: AgentOfficeLayout): KeptLayout {
  const { record: own } = kept;
  const isSame = own.editable === editable && own.deletable === deletable && own.is_default === is_default;
  return isSame ? kept : { ...kept, record: { ...own, editable, deletable, is_default } };
}
/** An unsent layout as one of our own, under a name that nobody has yet. */
function ownCopy({ record: own }: KeptLayout, names: readonly string[]): KeptLayout {
  const copy = { ...own, ...asOwn, id: localId(), name: freeName(own.name, names) };
  return {
    record: withSource(copy, own.is_system ? own.id : undefined),
    isUnsent: true,
    isNew: true,
    copyOf: { name: own.name, key: workKey(own) },
  };
}
/** What was done to an office that may no longer be changed becomes one of our own. A list tells of the other again. */
export function withOwnCopy(shelf: Shelf, id: string): { shelf: Shelf; name: string } | undefined {
  const kept = shelf.layouts.find(({ record }) => record.id === id);
  if (!kept) return undefined;
  const copy = ownCopy(
    kept,
    shelf.layouts.map(({ record }) => record.name),
  );
  const idNow = (own: string) => (own === id ? copy.record.id : own);
  return {
    name: copy.record.name,
    shelf: {
      ...shelf,
      layouts: shelf.layouts.map((one) => (one === kept ? copy : one)),
      drafts: shelf.drafts.map((draft) => ({ ...draft, of: idNow(draft.of) })),
      activeId: idNow(shelf.activeId),
    },
  };
}

/** What the cloud says, with all that only this computer knows. Both versions of a layout stay when both have changed. */
export function mergedShelf(
  shelf: Shelf,
  { layouts: told, activeId, unreadable = [] }: OfficeLayoutList,
  isHeld = false,
): { shelf: Shelf; copies: string[] } {
  const names = [...told, ...shelf.layouts.map((kept) => kept.record)].map(({ name }) => name);
  const copies: string[] = [];
  /** Ids that something has changed to. */
  const moved = new Map<string, string>();
  const known = new Set(shelf.layouts.map((kept) => kept.record.id));
  const removed = shelf.removed.map((gone) => {
    if (!gone.isUnsent || gone.tried === undefined) return gone;
    // The cloud has our last change after all, or even a layout of which we never heard.
    const their = told.find(
      (one) => (one.id === gone.id || (isLocal(gone.id) && !known.has(one.id))) && workKey(one) === gone.tried,
    );
    if (their) return { ...gone, id: their.id, revision: their.revision };
    return isLocal(gone.id) ? { ...gone, isUnsent: false } : gone;
  });
  const removedAt = new Map(removed.map(({ id, revision }) => [id, revision]));
  const theirs = new Map(
    told.filter(({ id, revision }) => revision > (removedAt.get(id) ?? 0)).map((one) => [one.id, one]),
  );
  const copied = (kept: KeptLayout): KeptLayout => {
    const copy = ownCopy(kept, names);
    const { id, name } = copy.record;
    names.push(name);
    copies.push(name);
    moved.set(kept.record.id, id);
    return copy;
  };
  const fresh = (their: AgentOfficeLayout): KeptLayout => ({
    record: their,
    isUnsent: false,
    isNew: false,
    ...(unreadable.includes(their.id) ? { isUnreadable: true } : {}),
  });
  /** Theirs is what we sent last. Here somebody may have gone on since. */
  const answered = (their: AgentOfficeLayout, { record: own, copyOf }: KeptLayout): KeptLayout => {
    const isSame = workKey(their) === workKey(own);
    const { name, payload } = own;
    return { record: isSame ? their : { ...their, name, payload }, isUnsent: !isSame, isNew: false, copyOf };
  };
  const layouts = shelf.layouts.flatMap((kept): KeptLayout[] => {
    const { record: own, isNew, isUnsent, tried } = kept;
    if (isNew) {
      const made = [...theirs.values()].find((one) => !one.is_system && !known.has(one.id) && workKey(one) === tried);
      if (!made) return [kept];
      theirs.delete(made.id);
      moved.set(own.id, made.id);
      return [answered(made, kept)];
    }
    const named = theirs.get(own.id);
    theirs.delete(own.id);
    const their = named && withSource(named, own.source_layout_id);
    // Deleted elsewhere. What somebody has changed here meanwhile is worth keeping, whether or not it is saved.
    if (!their) return isUnsent || shelf.drafts.some(({ of }) => of === own.id) ? [copied(kept)] : [];
    if (!isUnsent && (kept.isUnreadable || their.revision > own.revision)) return [fresh(their)];
    if (their.revision <= own.revision) return [withRights(kept, their)];
    return workKey(their) === tried || workKey(their) === workKey(own)
      ? [answered(their, kept)]
      : [fresh(their), copied(kept)];
  });
  const idNow = (id: string) => moved.get(id) ?? id;
  const isThere = layouts.some(({ record: { id } }) => id === activeId) || theirs.has(activeId ?? "");
  return {
    copies,
    shelf: {
      ...shelf,
      layouts: [...layouts, ...[...theirs.values()].map(fresh)],
      removed: removed.slice(-MOST_REMOVED),
      drafts: shelf.drafts.map((draft) => ({ ...draft, of: idNow(draft.of) })),
      activeId: shelf.isActiveUnsent || isHeld ? idNow(shelf.activeId) : isThere ? activeId! : "",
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
      const record = isSame ? sent : { ...sent, name, payload };
      return { record, isUnsent: !isSame, isNew: false, copyOf: kept.copyOf };
    }),
    drafts: shelf.drafts.map((draft) => ({ ...draft, of: idNow(draft.of) })),
    activeId: idNow(shelf.activeId),
  };
}

export interface SavedOffice {
  /** Undefined for a new layout. */
  id: string | undefined;
  name: string;
  payload: TownLayoutCloudPayload;
  sourceId: string;
  /** The `workKey` of the office as it was when the work began. */
  basis?: string | undefined;
}
/** Whatever is saved is also the office that one lives in. */
export function withSaved(shelf: Shelf, { id, name, payload, sourceId }: SavedOffice, now: string): Shelf {
  const known = shelf.layouts.find(({ record: own }) => own.id === id);
  const changed = { name, payload, updated_at: now };
  const saved: KeptLayout = known
    ? { ...known, record: { ...known.record, ...changed }, isUnsent: true }
    : {
        record: {
          ...asOwn,
          id: localId(),
          source_layout_id: sourceId,
          revision: 1,
          created_at: now,
          ...changed,
        },
        isUnsent: true,
        isNew: true,
      };
  const { id: activeId } = saved.record;
  return {
    ...shelf,
    layouts: known ? shelf.layouts.map((one) => (one === known ? saved : one)) : [...shelf.layouts, saved],
    activeId,
    // Another computer may have chosen another one meanwhile.
    isActiveUnsent: true,
  };
}
/** Unsaved work that can't be opened any more becomes an office of its own, where nobody writes over it. */
export function withDraftAside(shelf: Shelf, draft: KeptDraft, now: string): Shelf {
  const { activeId, isActiveUnsent, drafts, layouts } = shelf;
  const name = freeName(
    draft.name,
    layouts.map(({ record }) => record.name),
  );
  const source = layouts.find(({ record }) => record.id === draft.of)?.record.source_layout_id ?? draft.of;
  const aside = withSaved(shelf, { id: undefined, name, payload: draft.payload, sourceId: source }, now);
  return { ...aside, activeId, isActiveUnsent, drafts: drafts.filter((one) => one !== draft) };
}
export function withoutLayout(shelf: Shelf, id: string): Shelf {
  const gone = ownLayouts(shelf).find((one) => one.record.id === id);
  if (!gone) return shelf;
  const isActive = shelf.activeId === id;
  return {
    ...shelf,
    layouts: shelf.layouts.filter((one) => one !== gone),
    drafts: shelf.drafts.filter(({ of }) => of !== id),
    removed: [
      ...shelf.removed,
      {
        id,
        revision: gone.record.revision,
        isUnsent: !gone.isNew || gone.tried !== undefined,
        tried: gone.tried,
      },
    ],
    activeId: isActive ? "" : shelf.activeId,
    isActiveUnsent: isActive ? false : shelf.isActiveUnsent,
  };
}
