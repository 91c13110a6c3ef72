import type { NasFileItem } from "#shared/device-files.ts";
import { Listeners } from "#shared/listeners.ts";
import { dirnameTaskPath } from "#src/utils/device-files/paths.ts";

export type Selected = ReadonlyMap<string, NasFileItem>;
const NONE: Selected = new Map();

type Found = readonly { at: number; item: NasFileItem }[];

/** What is listed now. */
export type Listed = {
  /** What was chosen in a list of another name is nothing to this one. */
  name: string;
  /** Places that aren't known yet are others in another order. */
  order: string;
  /** What it was asked for, with all that changes it. */
  asked: string;
  rowAt: (index: number) => NasFileItem | undefined;
  total: number;
  /** How many rows are known, where the device hasn't told all of them. */
  known?: number;
  /** Nobody knows yet what is in it. */
  isComing?: boolean;
  /** More may be found. */
  isGrowing?: boolean;
  /** The folder that it shows, where that is one. */
  folder?: string | undefined;
  /** Reads what isn't known between two places. */
  readAll?: (from: number, to: number) => Promise<boolean>;
  /** Where these stand, also those that aren't known yet. Without it all that is known is all there is. */
  find?: (paths: readonly string[]) => Promise<Found>;
  /** Asks the device again. */
  reload?: () => void;
};

/** A place, and what the user has meant there. Others come and go before it. */
type Mark = { at: number; path?: string | undefined };
type State = Pick<Listed, "name" | "order" | "asked"> & {
  selected: Selected;
  /** Where a range begins, and where the keyboard is. */
  anchor: Mark;
  focus: Mark;
  /**
   * Places that are chosen beside others, some of which the device hasn't told yet. It won't once this is over. Those of a
   * range are all between its marks.
   */
  coming?: { places: readonly number[]; beside: Selected; isRange: boolean; isOver?: true } | undefined;
  /** Some of it couldn't be had. */
  isCut?: boolean | undefined;
  /** It has arrived; the user hasn't pointed at it. */
  isOffered?: true | undefined;
  /** What the user had chosen, until it is found again. Nothing that arrives meanwhile takes its place. */
  left?: Selected | undefined;
  /** The place that is to come into view, or -1. */
  shown: number;
  /** How many there were when that was last known. */
  total: number;
  /** The list in which all this was last looked for. */
  seenIn?: Listed["rowAt"] | undefined;
};

const NOTHING = { selected: NONE, coming: undefined, isCut: undefined, isOffered: undefined };
const START = { ...NOTHING, anchor: { at: 0 }, focus: { at: 0 }, left: undefined, shown: -1, total: 0 };
const NO_LIST: Listed = { name: "", order: "", asked: "", rowAt: () => undefined, total: 0 };

/** The user has chosen something, even if the device has yet to tell it. */
const isOwn = ({ selected, coming, isOffered }: State): boolean =>
  !isOffered && (selected.size > 0 || coming !== undefined);

/** More is chosen than is known. A single row that isn't known yet is in view, and comes by itself. */
const isPartly = ({ coming }: State): boolean => coming !== undefined && coming.places.length > 1;

const range = (one: number, other: number): number[] =>
  Array.from({ length: Math.abs(other - one) + 1 }, (_, at) => Math.min(one, other) + at);

const at = ({ rowAt }: Listed, places: readonly number[]): [string, NasFileItem][] =>
  places.flatMap((place) => {
    const item = rowAt(place);
    return item ? [[item.path, item]] : [];
  });

/** What has gone, or isn't known, leaves its place to others. */
function follow({ rowAt, total }: Listed, { coming }: State, mark: Mark): Mark {
  const path = mark.path ?? (coming && rowAt(mark.at)?.path);
  if (path !== undefined && rowAt(mark.at)?.path !== path)
    for (let place = 0; place < total; place += 1) if (rowAt(place)?.path === path) return { at: place, path };
  return { at: mark.at, path };
}

/** The same rows have come or gone, or are known by now. */
function amongThese(state: State, list: Listed): State {
  const { selected, coming } = state;
  const [anchor, focus] = [follow(list, state, state.anchor), follow(list, state, state.focus)];
  const now: State = { ...state, anchor, focus, seenIn: list.rowAt };
  if (coming) {
    const places = coming.isRange ? range(anchor.at, focus.at) : coming.places;
    const found = at(list, places);
    const isWhole = found.length === places.length;
    now.selected = new Map([...coming.beside, ...found]);
    now.coming = isWhole || coming.isOver ? undefined : { ...coming, places };
    now.isCut = !isWhole;
  } else if (selected.size > 0 && (list.known ?? list.total) === list.total && !list.isComing) {
    // What has gone from the list can't be chosen any more.
    const there = new Map(at(list, [...Array(list.total).keys()]));
    const left = [...selected.keys()].filter((path) => there.has(path));
    if (left.length < selected.size) now.selected = new Map(left.map((path) => [path, there.get(path)!]));
  }
  return now;
}

/** Chooses what has arrived, or is the user's own from before, unless they have chosen something by now. */
function offered(state: State, found: Found, wasOwn: boolean): State {
  const [first] = found;
  // What the user has chosen must stay in view: the next key is for it.
  if (!first || isOwn(state)) return state;
  const here = { at: first.at, path: first.item.path };
  const selected = new Map(found.map(({ item }) => [item.path, item]));
  const isOffered = wasOwn ? undefined : true;
  return { ...state, ...NOTHING, selected, isOffered, anchor: here, focus: here, shown: first.at, seenIn: undefined };
}

/** What holds in this list of all that was chosen. */
function heldIn(before: State, list: Listed): State {
  const { name, order, asked, rowAt, total } = list;
  let state = before;
  if (state.name !== name) state = { ...START, name, order, asked };
  if (state.order !== order) {
    const [anchor, focus] = [state.anchor, state.focus].map((mark) => ({ ...mark, at: 0 })) as [Mark, Mark];
    state = { ...state, ...(state.coming ? START : { anchor, focus }), order };
  }
  if (state.asked !== asked) state = { ...state, asked, left: undefined, shown: -1 };
  if (state.total !== total && !list.isComing) state = { ...state, total };
  const { left } = state;
  // A search is made anew first, and may find less.
  if (left && !list.find && !list.isGrowing) {
    const found = at(list, [...Array(total).keys()]).flatMap(([path, item], place) =>
      left.has(path) ? [{ at: place, item }] : [],
    );
    state = offered({ ...state, left: undefined }, found, true);
  }
  return state.seenIn !== rowAt || state.coming?.isOver ? amongThese(state, list) : state;
}

/**
 * What is chosen in a list of files, as file managers do it, and what has just come into it. It belongs to the list in which
 * it was chosen, and whoever shows another one has nothing chosen there.
 */
export class FileSelection {
  #state: State = { ...START, name: "", order: "", asked: "" };
  #list = NO_LIST;
  #held: { of: State; list: Listed; state: State } | undefined;
  #reading: Promise<void> | undefined;
  #wanted: (() => Promise<unknown>) | undefined;
  readonly #changes = new Listeners();
  readonly onChanged = this.#changes.add;

  #in(list: Listed): State {
    if (this.#held?.of !== this.#state || this.#held.list !== list)
      this.#held = { of: this.#state, list, state: heldIn(this.#state, list) };
    return this.#held.state;
  }

  /** What is to be drawn with this list. */
  of(list: Listed) {
    const state = this.#in(list);
    const { selected, focus, coming, isCut = false, shown, total } = state;
    return {
      selected,
      // The last ones may have gone.
      focus: Math.max(Math.min(focus.at, list.total - 1), 0),
      isAwaited: coming !== undefined,
      /** Nothing must be done with a part of what is chosen. */
      isPartly: isPartly(state),
      isCut,
      shown,
      total,
    };
  }

  /** This is listed from now on. */
  see(list: Listed): void {
    const state = this.#in(list);
    this.#list = list;
    this.#become(state);
  }

  #become(state: State): void {
    if (state === this.#state) return;
    this.#state = state;
    this.#changes.tell();
  }

  /** Only the last of those stretches that were chosen meanwhile, one after the other. */
  async #read(work: () => Promise<unknown>): Promise<void> {
    const isReading = this.#wanted !== undefined;
    this.#wanted = work;
    if (isReading) return;
    let done: unknown;
    while (done !== this.#wanted) {
      const now = this.#wanted;
      await now?.();
      done = now;
    }
    this.#wanted = undefined;
    const { coming } = this.#state;
    if (coming && isPartly(this.#state)) this.#become({ ...this.#state, coming: { ...coming, isOver: true } });
  }

  #mark = ({ at: place, path }: Mark): Mark => ({ at: place, path: this.#list.rowAt(place)?.path ?? path });

  /** Chooses what stands at these places beside others, also what the device has yet to tell. */
  #reach(places: readonly number[], to: Pick<State, "anchor" | "focus">, beside = NONE, isRange = false): void {
    const { rowAt, readAll } = this.#list;
    const found = at(this.#list, places);
    const isWhole = found.length === places.length;
    this.#become({
      ...this.#state,
      ...NOTHING,
      anchor: this.#mark(to.anchor),
      focus: this.#mark(to.focus),
      selected: new Map([...beside, ...found]),
      coming: isWhole ? undefined : { places, beside, isRange },
      seenIn: rowAt,
    });
    if (!isWhole && places.length > 1 && readAll) void this.#read(() => readAll(places[0] ?? 0, places.at(-1) ?? 0));
  }

  choose = (index: number, { range: isRange = false, toggle = false } = {}): void => {
    const { selected, anchor, coming } = this.#state;
    // Nothing is added to what is still being read, or taken from it: only a part of it would be left.
    if (toggle && (isPartly(this.#state) || this.#list.total === 0)) return;
    const here = { at: index };
    if (isRange) return this.#reach(range(anchor.at, index), { anchor, focus: here }, toggle ? selected : NONE, true);
    if (!toggle) return this.#reach([index], { anchor: here, focus: here });
    const item = this.#list.rowAt(index);
    const beside = new Map(selected);
    const awaited = new Set(coming?.places);
    if (item && !beside.delete(item.path)) beside.set(item.path, item);
    if (!item && !awaited.delete(index)) awaited.add(index);
    const places = [...awaited].toSorted((one, other) => one - other);
    this.#reach(places, { anchor: here, focus: here }, beside);
  };

  /** Only the keyboard goes there. A range that the device has yet to tell ends where the keyboard is, so it stays. */
  move = (index: number): void => {
    if (!this.#state.coming?.isRange) this.#become({ ...this.#state, focus: this.#mark({ at: index }) });
  };

  /** What a band touches, with what was chosen before it. */
  band = (before: Selected, places: readonly number[]): void => {
    const last = places.length > 0 ? { at: places.at(-1)! } : this.#state.focus;
    this.#reach(places, { anchor: last, focus: last }, before);
  };

  all = (): void => this.#reach([...Array(this.#list.total).keys()], this.#state);

  /** Lets go what some work was about. What the user has chosen since stays, as when a long copy ends. */
  clear = (about: Selected): void => {
    if (this.#state.selected === about) this.#become({ ...this.#state, ...NOTHING });
  };

  /** The work was stopped: what it has left is looked for in the list as it is then, and chosen again. */
  keep = (about: Selected): void => {
    if (this.#state.selected !== about) return;
    this.#become({ ...this.#state, ...NOTHING, left: about });
    if (this.#list.find) void this.#look([...about.keys()], about);
  };

  /** These have just come, or got another name. In the folder in view they are chosen and shown, wherever they stand. */
  arrived = (paths: readonly string[]): void => {
    // The next one may come to the same place.
    this.#become({ ...this.#state, shown: -1 });
    const { folder } = this.#list;
    if (paths.length > 0 && paths.every((path) => dirnameTaskPath(path) === folder)) void this.#look(paths);
  };

  /** Something in the list isn't as it was. It is read again, once for all that is told in the same moment. */
  changed = (): void => {
    this.#reading ??= Promise.resolve().then(() => {
      this.#reading = undefined;
      this.#list.reload?.();
      return undefined;
    });
  };

  async #look(paths: readonly string[], about?: Selected): Promise<void> {
    const { asked } = this.#list;
    // The list is read again first. That may be told only after this.
    await Promise.resolve();
    await this.#reading;
    const found = (await this.#list.find?.(paths)) ?? [];
    // What isn't in view any more mustn't be chosen.
    if (asked !== this.#list.asked || this.#state.left !== about) return;
    this.#become(offered({ ...this.#state, left: undefined }, found, about !== undefined));
  }
}
