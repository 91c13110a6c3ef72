import {
  count,
  dictionary,
  flag,
  isRecord,
  list,
  matching,
  optional,
  record,
  type ReadBy,
  text,
  type Reader,
} from "#shared/readers.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const MAX_SKILLS = 4;

const skill = record({ slug: matching(/^[a-z0-9_-]{1,64}$/), name: text() });
const skills: Reader<ReadBy<typeof skill>[]> = (value) => {
  const read = Array.isArray(value) && value.length <= MAX_SKILLS ? list(skill)(value) : undefined;
  return read?.length === (value as unknown[]).length ? read : undefined;
};

/** The skills that are chosen for a message. */
const skillDraft = record({ ownerSub: text(), deviceSn: text(), creation: flag, skills });
export type SkillDraft = ReadBy<typeof skillDraft>;

type ByComposer<Value> = Readonly<Record<string, Value>>;
export type DraftBucket = { drafts: ByComposer<string>; skills: ByComposer<SkillDraft> };
export type DraftBuckets = Readonly<Record<string, DraftBucket>>;

export const emptyBucket: DraftBucket = { drafts: {}, skills: {} };

const MAX_DRAFT_SCOPES = 16;
const MAX_DRAFT_ENTRIES = 400;
const MAX_DRAFT_CHARS = 1_000_000;
const SCOPE_KEY_CHARS = 2048;
const COMPOSER_KEY_CHARS = 1024;
const MAX_CHANGES = 100;
const VERSION = 2;

/**
 * The last change of a draft. It counts on from all that its window had heard of, and names the one of another window
 * that it came after. `draft` names the text from its first letter until it is sent.
 */
const change = record({ count, by: text(), isTyped: flag, draft: optional(text()), after: optional(text()) });
export type Change = ReadBy<typeof change>;
const changes = dictionary(change, MAX_CHANGES);

/** All drafts, with what tells windows which of two is the later one. Of older ones only the highest count is known. */
export type Drafts = { buckets: DraftBuckets; changes: Readonly<Record<string, Change>>; forgotten: number };
export const noDrafts: Drafts = { buckets: {}, changes: {}, forgotten: 0 };

/** Whether so much may be stored. */
export function validBuckets(buckets: DraftBuckets): boolean {
  const all = Object.values(buckets);
  const entries = all.flatMap(({ drafts, skills }) => [...Object.keys(drafts), ...Object.keys(skills)]);
  const chars = all.map(({ drafts, skills }) =>
    Object.values(drafts).reduce((sum, draft) => sum + draft.length, JSON.stringify(skills).length),
  );
  return (
    all.length <= MAX_DRAFT_SCOPES &&
    entries.length <= MAX_DRAFT_ENTRIES &&
    chars.reduce((sum, count) => sum + count, 0) <= MAX_DRAFT_CHARS
  );
}

const filled: Reader<string> = (value) => (typeof value === "string" && value.trim() !== "" ? value : undefined);

function readBy<Value>(reader: Reader<Value>, values: Record<string, unknown>): ByComposer<Value> {
  const read = Object.entries(values).flatMap(([key, value]): [string, Value][] => {
    const good = key.length <= COMPOSER_KEY_CHARS ? reader(value) : undefined;
    return good === undefined ? [] : [[key, good]];
  });
  return Object.fromEntries(read);
}

/** What all windows have stored. Undefined where there is nothing any more, as after a sign-out. */
export function loadDrafts(): Drafts | undefined {
  try {
    const entry = storage.getString(STORAGE_KEYS.chatDrafts);
    return entry === null ? undefined : readDrafts(entry);
  } catch {
    return noDrafts;
  }
}

function parsed(entry: string): unknown {
  try {
    return JSON.parse(entry);
  } catch {
    return undefined;
  }
}

/** A damaged entry counts as nothing, rather than as a part of what there was. */
export function readDrafts(entry: string): Drafts {
  const stored = parsed(entry);
  if (!isRecord(stored) || stored["version"] !== VERSION || !isRecord(stored["scopes"])) return noDrafts;
  const read = Object.entries(stored["scopes"]).flatMap(([key, bucket]): [string, DraftBucket][] =>
    key.length <= SCOPE_KEY_CHARS && isRecord(bucket) && isRecord(bucket["drafts"]) && isRecord(bucket["skills"])
      ? [[key, { drafts: readBy(filled, bucket["drafts"]), skills: readBy(skillDraft, bucket["skills"]) }]]
      : [],
  );
  const buckets = Object.fromEntries(read);
  if (!validBuckets(buckets)) return noDrafts;
  return { buckets, changes: changes(stored["changes"]) ?? {}, forgotten: count(stored["forgotten"]) ?? 0 };
}

/** Drops what all windows have long heard of. */
export function withoutOldChanges(drafts: Drafts): Drafts {
  if (Object.keys(drafts.changes).length <= MAX_CHANGES) return drafts;
  const latestFirst = Object.entries(drafts.changes).toSorted(([, one], [, other]) => other.count - one.count);
  return {
    ...drafts,
    changes: Object.fromEntries(latestFirst.slice(0, MAX_CHANGES)),
    forgotten: latestFirst[MAX_CHANGES]?.[1].count ?? drafts.forgotten,
  };
}

/** The changes stay also where no drafts are left: else a window that is late would bring back what has been sent. */
export const storeDrafts = ({ buckets, changes: all, forgotten }: Drafts): void =>
  storage.setObject(STORAGE_KEYS.chatDrafts, { version: VERSION, scopes: buckets, changes: all, forgotten });

/** What one composer holds. */
export type Draft = { text: string; skill: SkillDraft | undefined };

export const draftIn = (buckets: DraftBuckets, scope: string, composer: string): Draft => ({
  text: buckets[scope]?.drafts[composer] ?? "",
  skill: buckets[scope]?.skills[composer],
});

/** Changes the one composer and nothing else. What is empty leaves no trace. */
export function withDraft(
  buckets: DraftBuckets,
  scope: string,
  composer: string,
  { text, skill }: Draft,
): DraftBuckets {
  const { [scope]: bucket = emptyBucket, ...others } = buckets;
  const { [composer]: _draft, ...drafts } = bucket.drafts;
  const { [composer]: _skill, ...skills } = bucket.skills;
  const next: DraftBucket = {
    drafts: text.trim() === "" ? drafts : { ...drafts, [composer]: text },
    skills: skill && (skill.creation || skill.skills.length > 0) ? { ...skills, [composer]: skill } : skills,
  };
  const isEmpty = Object.keys(next.drafts).length + Object.keys(next.skills).length === 0;
  return isEmpty ? others : { ...others, [scope]: next };
}
