import { expect, test } from "vitest";
import type { NasFileItem } from "#shared/device-files.ts";
import { randomFrom } from "#shared/random.ts";
import { FileSelection, type Listed } from "./file-selection.ts";

const filesOf = (...paths: string[]) => paths.map((path) => ({ path }) as NasFileItem);
const numbered = filesOf(...Array.from({ length: 1000 }, (_, path) => String(path)));

/** What is chosen in a list that is shown. With `show` it changes, or another one takes its place. */
function selectionIn(first: Pick<Listed, "rowAt" | "total"> & Partial<Listed>) {
  const own = new FileSelection();
  let list: Listed = { name: "", order: "", asked: "", ...first };
  const show = (next: Partial<Listed> = {}) => own.see((list = { ...list, ...next }));
  show();
  const now = () => own.of(list);
  return { own, show, now, chosen: () => [...now().selected.keys()], clear: () => own.clear(now().selected) };
}
const rowsOf = (...paths: string[]) => {
  const rows = filesOf(...paths);
  return { rowAt: (at: number) => rows[at], total: rows.length, isComing: rows.length === 0 };
};

test("rows that are chosen before the device has told them are chosen once it has", () => {
  const { own, show, chosen } = selectionIn({ rowAt: () => undefined, total: 4 });
  own.choose(1);
  own.choose(2, { range: true });
  show(rowsOf("a", "b", "c", "d"));
  expect(chosen()).toEqual(["b", "c"]);
});

test("single rows that the device has yet to tell are added to others, and let go again", () => {
  const { rowAt } = rowsOf("a", "b", "c", "d");
  const { own, show, chosen } = selectionIn({ rowAt: (at) => (at < 2 ? rowAt(at) : undefined), total: 4 });
  for (const index of [0, 3, 3, 2, 1]) own.choose(index, { toggle: true });
  show({ rowAt });
  expect(chosen()).toEqual(["a", "b", "c"]);
});

test("a range over rows that the device hasn't told is chosen whole, and is known to be a part until then", async () => {
  const asked: number[][] = [];
  const told = Promise.withResolvers<boolean>();
  const readAll = (from: number, to: number) => {
    asked.push([from, to]);
    return told.promise;
  };
  const edges = (index: number) => (index < 200 || index >= 800 ? numbered[index] : undefined);
  const { own, show, now } = selectionIn({ rowAt: edges, total: 1000, known: 400, readAll });
  const state = () => [now().selected.size, now().isPartly, now().isCut];
  own.choose(900);
  own.choose(100, { range: true });
  expect([...state(), asked]).toEqual([201, true, false, [[100, 900]]]);
  show({ rowAt: (index) => numbered[index], known: 1000 });
  expect(state()).toEqual([801, false, false]);

  show({ rowAt: edges, known: 400 });
  own.all();
  own.choose(5, { toggle: true });
  expect(state()).toEqual([400, true, false]);
  // The device has gone.
  const isOver = new Promise<void>((resolve) => void own.onChanged(resolve));
  told.resolve(false);
  await isOver;
  expect(state()).toEqual([400, false, true]);
});

test("a row that is chosen while a range before it is still read comes by itself, however that ends", async () => {
  const told = Promise.withResolvers<boolean>();
  const begin = (index: number) => (index < 200 ? numbered[index] : undefined);
  const { own, show, chosen } = selectionIn({ rowAt: begin, total: 1000, known: 200, readAll: () => told.promise });
  own.choose(100);
  own.choose(300, { range: true });
  own.choose(999);
  told.resolve(true);
  await told.promise;
  show({ rowAt: (index) => numbered[index], known: 1000 });
  expect(chosen()).toEqual(["999"]);
});

test("the end of some work lets go what it was about, and not what was chosen since", () => {
  const { own, now, chosen, clear } = selectionIn(rowsOf("a", "b"));
  own.choose(0);
  const { selected } = now();
  own.choose(1);
  own.clear(selected);
  expect(chosen()).toEqual(["b"]);
  clear();
  expect(chosen()).toEqual([]);
});

test("a range goes on from the file that was chosen, whatever has come or gone before it, and in whichever order", () => {
  const { own, show, now, chosen } = selectionIn(rowsOf("a", "b", "c", "d"));
  own.choose(1);
  show(rowsOf("0", "a", "b", "c", "d"));
  own.choose(3, { range: true });
  expect(chosen()).toEqual(["b", "c"]);

  // Nothing is known of the other order yet.
  show({ ...rowsOf(), order: "falling" });
  show(rowsOf("d", "c", "b", "a", "0"));
  expect([chosen(), now().focus, now().total]).toEqual([["b", "c"], 1, 5]);
  own.choose(3, { range: true });
  expect(chosen()).toEqual(["b", "a"]);

  // Where something was deleted, the keyboard goes on.
  show(rowsOf("d", "c", "0"));
  expect([chosen(), now().focus]).toEqual([[], 2]);
});

test("a range that the device has yet to tell begins at its file, though that has moved since it was last seen", () => {
  const unseen = (index: number) => (index > 3 && index < 6 ? numbered[index] : undefined);
  const { own, show, chosen } = selectionIn({ rowAt: (index) => numbered[index + 1], total: 6, known: 2 });
  own.choose(0);
  show({ rowAt: unseen });
  own.choose(4, { range: true });
  show({ rowAt: (index) => numbered[index] });
  expect(chosen()).toEqual(["1", "2", "3", "4"]);
});

test("what was chosen in one list isn't in another one, nor in the first one later, not even for who draws it first", () => {
  const { own, show, chosen } = selectionIn({ ...rowsOf("a", "b"), name: "one" });
  own.choose(1);
  const other = { name: "other", order: "", asked: "", ...rowsOf("a", "b") };
  expect([...own.of(other).selected.keys()]).toEqual([]);
  show(other);
  show({ name: "one" });
  expect(chosen()).toEqual([]);
});

/** A folder with these files, whose list the device brings when it is asked again. */
function folderOf(...paths: string[]) {
  const files = filesOf(...paths);
  const place = { reading: Promise.resolve(), reads: 0 };
  const find = async (wanted: readonly string[]) => {
    await place.reading;
    return files.flatMap((item, at) => (wanted.includes(item.path) ? [{ at, item }] : []));
  };
  const reload = () => void (place.reads += 1);
  const all = selectionIn({ rowAt: (at) => files[at], total: files.length, folder: "/", find, reload });
  const settled = () => new Promise((resolve) => setTimeout(resolve));
  return { ...all, place, settled, state: () => [all.chosen(), all.now().shown] };
}

test("what arrives is chosen and shown, one after the other, but never in the place of what the user has chosen", async () => {
  const { own, now, place, settled, state } = folderOf("/a", "/b", "/c", "/d");
  const arrive = (...paths: string[]) => {
    own.arrived(paths);
    return settled();
  };
  await arrive("/b");
  expect(state()).toEqual([["/b"], 1]);
  await arrive("/d");
  expect(state()).toEqual([["/d"], 3]);
  own.choose(0);
  await arrive("/c");
  expect(state()).toEqual([["/a"], -1]);

  // Deleting it has failed, and the list is read anew.
  const reading = Promise.withResolvers<void>();
  place.reading = reading.promise;
  own.keep(now().selected);
  await settled();
  place.reading = Promise.resolve();
  await arrive("/c");
  expect(state()).toEqual([[], -1]);
  reading.resolve();
  await settled();
  expect(state()).toEqual([["/a"], 0]);
  await arrive("/c");
  expect(state()).toEqual([["/a"], -1]);
});

test("the list is read again once for all that changes at once, and before anybody looks for what has come", async () => {
  const { own, place, settled, state } = folderOf("/a", "/b");
  const read = Promise.withResolvers<void>();
  own.arrived(["/b"]);
  own.changed();
  own.changed();
  place.reading = read.promise;
  await settled();
  expect([place.reads, state()]).toEqual([1, [[], -1]]);
  read.resolve();
  await settled();
  expect(state()).toEqual([["/b"], 1]);
});

test("what a search still finds of what was left is chosen again once it is done, and nothing while it isn't", () => {
  const { own, show, now, chosen } = selectionIn({ ...rowsOf("a", "b", "c"), isGrowing: false });
  own.all();
  own.keep(now().selected);
  show({ ...rowsOf("a"), isGrowing: true });
  expect(chosen()).toEqual([]);
  show({ ...rowsOf("a", "c"), isGrowing: false });
  expect(chosen()).toEqual(["a", "c"]);
});

test.each([1, 2, 3, 4, 5])(
  "only what one sees as chosen is chosen, whatever others do to the list: seed %i",
  (seed) => {
    const random = randomFrom(seed);
    let paths = Array.from({ length: 8 }, (_, at) => `f${at}`);
    let expected = new Set<string>();
    const { own, show, chosen, clear } = selectionIn({ ...rowsOf(...paths), name: "list 0" });
    const keepThose = (there: readonly string[]) =>
      (expected = new Set([...expected].filter((path) => there.includes(path))));
    const list = (next: string[], more: Partial<Listed> = {}) => {
      paths = next;
      keepThose(next);
      show({ ...rowsOf(...next), ...more });
    };
    const steps: (() => void)[] = [
      () => {
        const index = random(paths.length);
        own.choose(index);
        expected = new Set([paths[index]!]);
      },
      () => {
        const index = random(paths.length);
        own.choose(index, { toggle: true });
        if (!expected.delete(paths[index]!)) expected.add(paths[index]!);
      },
      // Somebody deletes a file, and another one comes by the same name.
      () => {
        const [gone, others] = [paths[random(paths.length)]!, random(2)];
        list(paths.filter((path) => path !== gone));
        if (others) list([gone, ...paths]);
        else list([`new ${random(1000)}`, ...paths]);
      },
      () => list(paths.toReversed(), { order: `order ${random(1000)}` }),
      () => {
        expected = new Set();
        if (random(2)) clear();
        else show({ name: `list ${random(1000)} ${paths.length}` });
      },
    ];
    for (let step = 0; step < 200; step++) {
      steps[random(steps.length)]!();
      expect(chosen().toSorted(), `step ${step}`).toEqual([...expected].toSorted());
    }
  },
);
