import { BoundedMap } from "#shared/bounded-map.ts";
import { joinTexts } from "./merge.ts";
import {
  type Change,
  type Draft,
  draftIn,
  type Drafts,
  noDrafts,
  validBuckets,
  withDraft,
  withoutOldChanges,
} from "./stored.ts";

/** Names a composer's draft among those of all accounts and devices. */
export const placeOf = (scope: string, composer: string): string => `${scope}\n${composer}`;
const inPlace = (place: string): [string, string] => {
  const end = place.indexOf("\n");
  return [place.slice(0, end), place.slice(end + 1)];
};
const draftAt = ({ buckets }: Drafts, place: string): Draft => draftIn(buckets, ...inPlace(place));

const nameOf = ({ count, by }: Change): string => `${count} ${by}`;
const isLater = (one: Change, other: Change): boolean =>
  one.count > other.count || (one.count === other.count && one.by > other.by);
const changeAt = ({ changes, forgotten }: Drafts, place: string): Change =>
  changes[place] ?? { count: forgotten, by: "~", isTyped: false };

const withChange = ({ buckets, changes, forgotten }: Drafts, place: string, draft: Draft, change: Change): Drafts => ({
  buckets: withDraft(buckets, ...inPlace(place), draft),
  changes: { ...changes, [place]: change },
  forgotten,
});

/** The later one of each draft. */
function latestOf(one: Drafts, other: Drafts): Drafts {
  const [less, more] = one.forgotten > other.forgotten ? [other, one] : [one, other];
  return Object.entries(less.changes).reduce(
    (all, [place, change]) =>
      isLater(change, changeAt(all, place)) ? withChange(all, place, draftAt(less, place), change) : all,
    more,
  );
}

/** What was put in place of which part. */
function editOf(before: string, after: string) {
  // A text that has come back stands in lines of its own, which may begin like the one behind.
  if (before && after.endsWith(`\n${before}`)) return { start: 0, end: 0, put: after.slice(0, -before.length) };
  const most = Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let same = 0;
  while (same < most - start && before.at(-1 - same) === after.at(-1 - same)) same++;
  return { start, end: before.length - same, put: after.slice(start, after.length - same) };
}

/** What one window has added to a text that another one has sent meanwhile. All of it, where both have changed the same words. */
export function addedTo(sent: string, text: string): string {
  const { start, end, put } = editOf(sent, text);
  if (put.trim() === "") return "";
  return start === end ? put : text;
}

/** Two windows have changed a text at once: one has sent it, for instance, while the user went on writing in the other. */
export function withBothEdits(before: string, one: string, other: string): string {
  if (one === other) return one;
  const edits = [editOf(before, one), editOf(before, other)].toSorted((a, b) => a.start - b.start || a.end - b.end);
  const [first, second] = edits as [(typeof edits)[0], (typeof edits)[0]];
  if (first.end > second.start) return joinTexts([one, other]);
  const isTogether = first.end === second.start && first.put !== "" && second.put !== "";
  const between = isTogether && !second.put.startsWith("\n") && !first.put.endsWith("\n") ? "\n" : "";
  return (
    before.slice(0, first.start) +
    first.put +
    between +
    before.slice(first.end, second.start) +
    second.put +
    before.slice(second.end)
  );
}

type Storage = { load: () => Drafts | undefined; store: (drafts: Drafts) => void };

/**
 * One window's part in the drafts that all share. Each writes all of them into the same place and hears of the others a
 * moment later, so what it writes may lack what they have just written. Whoever hears that puts it back.
 */
export class SharedDrafts {
  now: Drafts;
  /** Places whose drafts are only in this window, as the computer has no room for them. */
  unstored: ReadonlySet<string> = new Set();
  /** The storage itself has refused them, and may take them later. What is too much waits until something changes. */
  mayFindRoom = false;
  readonly #window: string;
  readonly #storage: Storage;
  /** The places that have changed since this window last stored. */
  #changed = new Set<string>();
  #isWaiting = false;
  /** By change: the texts that this window has replaced, as another one may have gone on from them. */
  readonly #texts = new BoundedMap<string, string>(16);

  /** By place: what this window has put there and no other one has gone on from. */
  readonly #own = new BoundedMap<string, { change: Change; text: string }>();
  /** By place and window: its last change that has come here. */
  readonly #met = new BoundedMap<string, number>();

  constructor(window: string, storage: Storage) {
    this.#window = window;
    this.#storage = storage;
    this.now = storage.load() ?? noDrafts;
  }

  /** `isTyped` tells what the user writes from what comes, goes or returns by itself. */
  change(place: string, draft: Draft, isTyped = false): void {
    const before = this.now.changes[place];
    const after = before && before.by !== this.#window ? nameOf(before) : before?.after;
    this.#put(place, draft, isTyped, after, draftAt(this.now, place).text === "" ? undefined : before?.draft);
  }

  /** Without the name of the draft that it goes on with, the text is a new one. */
  #put(place: string, draft: Draft, isTyped: boolean, after?: string, name: string = crypto.randomUUID()): void {
    const { changes, forgotten } = this.now;
    const before = changes[place];
    this.#texts.set(before ? nameOf(before) : place, draftAt(this.now, place).text);
    const count = 1 + Math.max(forgotten, ...Object.values(changes).map((change) => change.count));
    const change = { count, by: this.#window, isTyped, draft: name, ...(after && { after }) };
    this.now = withChange(this.now, place, draft, change);
    this.#own.set(place, { change, text: draft.text });
    this.#changed.add(place);
    if (!this.#isWaiting) this.#share();
  }

  /** What changes together is stored together: nothing that ends or hears this window gets half of it. */
  together<Result>(act: () => Result): Result {
    if (this.#isWaiting) return act();
    this.#isWaiting = true;
    try {
      return act();
    } finally {
      this.#isWaiting = false;
      this.#share();
    }
  }

  /** Begins to listen to the others. Only what was written here since the page began is newer than what they have stored. */
  start(): void {
    const own = Object.entries(this.now.changes).filter(([, { by }]) => by === this.#window);
    this.#keepOnly(new Set(own.map(([place]) => place)));
    this.hear();
  }

  /**
   * Others have stored something. `written` is what one of them had put there, when another one has stored since without
   * having heard of it, or null when all was taken away.
   */
  hear(written?: Drafts | null): void {
    const stored = this.#storage.load();
    if (!stored || written === null) this.#keepOnly(this.unstored);
    if (stored)
      this.together(() => {
        if (written) this.#meet(written);
        this.#meet(stored);
      });
  }

  clear(): void {
    this.unstored = new Set();
    this.#texts.clear();
    this.#keepOnly(this.unstored);
  }

  /** The account has left this computer, and nothing of it comes back. */
  #keepOnly(places: ReadonlySet<string>): void {
    const before = this.now;
    // The next account's changes are counted from the beginning.
    this.#met.clear();
    for (const place of this.#own.keys()) if (!places.has(place)) this.#own.delete(place);
    this.now = [...places].reduce(
      (all, place) => withChange(all, place, draftAt(before, place), changeAt(before, place)),
      noDrafts,
    );
  }

  #meet(theirs: Drafts): void {
    this.now = latestOf(this.now, theirs);
    for (const [place, change] of Object.entries(theirs.changes)) {
      const met = `${place}\n${change.by}`;
      if (change.by === this.#window || change.count <= (this.#met.get(met) ?? 0)) continue;
      this.#met.set(met, change.count);
      const own = this.#own.get(place);
      // What lies so far back that nobody names it any more has long been heard.
      if (!own || own.change.count <= theirs.forgotten) continue;
      if (change.after === nameOf(own.change)) {
        this.#own.delete(place);
        continue;
      }
      // Neither knew of the other. One of them brings both together: the one where the user writes.
      const isUpToUs = own.change.isTyped === change.isTyped ? isLater(change, own.change) : own.change.isTyped;
      if (!isUpToUs) continue;
      const common = [change.after, own.change.after?.endsWith(` ${change.by}`) ? own.change.after : undefined]
        .filter((name) => name !== undefined && this.#texts.has(name))
        .toSorted((one, other) => parseInt(other ?? "", 10) - parseInt(one ?? "", 10))[0];
      const draft = draftAt(theirs, place);
      this.#texts.set(nameOf(change), draft.text);
      const text = withBothEdits(this.#texts.get(common ?? place) ?? "", own.text, draft.text);
      // What is left of a text that one of them has sent is a new one.
      const isSame = own.text !== "" && draft.text !== "" && own.change.draft === change.draft;
      this.#put(place, { ...draft, text }, own.change.isTyped, nameOf(change), isSame ? change.draft : undefined);
    }
  }

  #share(): void {
    const stored = this.#storage.load();
    if (!stored) this.#keepOnly(new Set([...this.unstored, ...this.#changed]));
    this.#changed.clear();
    this.now = withoutOldChanges(this.now);
    let next = stored ?? noDrafts;
    const later = Object.entries(this.now.changes).filter(([place, change]) => isLater(change, changeAt(next, place)));
    const refused = new Set<string>();
    for (const [place, change] of later) {
      const all = withChange(next, place, draftAt(this.now, place), change);
      if (validBuckets(all.buckets)) next = all;
      else refused.add(place);
    }
    try {
      if (later.length > refused.size) this.#storage.store(withoutOldChanges(next));
      this.unstored = refused;
      this.mayFindRoom = false;
    } catch {
      this.unstored = new Set(later.map(([place]) => place));
      this.mayFindRoom = true;
    }
  }
}
