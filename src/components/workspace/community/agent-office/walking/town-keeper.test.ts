import { expect, test } from "vitest";
import { randomFrom } from "#shared/random.ts";
import { type PlannedTown, type Town, TownKeeper } from "./town-keeper.ts";
import type { TownWays } from "./ways.ts";

/** A keeper whose searches and clock the test holds in its hands. */
class Desk {
  now = 0;
  made = 0;
  readonly alive = new Set<TownWays>();
  readonly searches: ((isFound: boolean) => void)[] = [];
  readonly timers = new Map<number, () => void>();
  readonly told: (Town | undefined)[] = [];
  readonly keeper = new TownKeeper({
    now: () => this.now,
    warn: () => undefined,
    after: (ms, run) => {
      const at = this.now + ms + this.timers.size / 1000;
      this.timers.set(at, run);
      return () => void this.timers.delete(at);
    },
    findWays: () =>
      new Promise((resolve, reject) => {
        this.searches.push((isFound) => {
          if (!isFound) return this.made % 2 ? resolve(undefined) : reject(new Error("The worker is gone"));
          const ways = { dispose: () => void this.alive.delete(ways) } as TownWays;
          this.alive.add(ways);
          this.made++;
          resolve(ways);
        });
      }),
  });
  open = () => this.keeper.open((town) => this.told.push(town));
  async answer(isFound: boolean, index = 0): Promise<void> {
    this.searches.splice(index, 1)[0]?.(isFound);
    await new Promise((resolve) => void setTimeout(resolve));
  }
  pass(ms: number): void {
    this.now += ms;
    for (const [at, run] of [...this.timers].sort(([one], [other]) => one - other))
      if (at <= this.now && this.timers.delete(at)) run();
  }
}
const town = (sourceKey: string) => ({ world: { sourceKey }, layout: { id: sourceKey } }) as unknown as PlannedTown;

test.each([1, 2, 3, 4, 5, 6])(
  "whatever comes in between, there is one town that works, and all else is let go (seed %i)",
  async (seed) => {
    const below = randomFrom(seed);
    const desk = new Desk();
    let close = desk.open();
    let hadWays = false;
    for (let step = 0; step < 300; step++) {
      const what = below(12);
      if (what < 4) desk.keeper.want(town(`town ${below(4)}`));
      else if (what < 8) await desk.answer(below(3) > 0, below(Math.max(1, desk.searches.length)));
      else if (what < 10) desk.pass(below(20_000));
      else if (what < 11) for (let one = 0; one < 5; one++) desk.keeper.wayFailed(`figure ${one}`, "seat");
      else if (below(6) === 0) {
        close();
        expect(desk.keeper.town).toBeUndefined();
        close = desk.open();
        hadWays = false;
      }
      const { town: stands } = desk.keeper;
      expect(desk.alive.size).toBe(stands?.ways ? 1 : 0);
      if (stands?.ways) expect(desk.alive.has(stands.ways)).toBe(true);
      expect(stands?.ways ? true : !hadWays).toBe(true);
      hadWays = stands?.ways != null;
      if (desk.told.length) expect(desk.told.at(-1)).toBe(stands);
    }
    close();
    while (desk.searches.length) await desk.answer(true);
    expect([desk.made > 5, desk.alive.size, desk.timers.size]).toEqual([true, 0, 0]);
  },
);

test("the newest office wins, and what failed is tried again while the old one stands", async () => {
  const desk = new Desk();
  desk.open();
  for (const name of ["six", "seven", "eight"]) desk.keeper.want(town(name));
  for (let answers = 0; answers < 3; answers++) await desk.answer(true);
  expect(desk.told.map((one) => one?.layout.id)).toEqual(["eight"]);
  desk.keeper.want(town("nine"));
  await desk.answer(false);
  expect(desk.keeper.town?.layout.id).toBe("eight");
  desk.pass(5001);
  await desk.answer(true);
  expect(desk.keeper.town?.layout.id).toBe("nine");
  desk.keeper.want(town("ten"));
  await desk.answer(false);
  desk.keeper.tryAgain();
  await desk.answer(true);
  expect([desk.keeper.town?.layout.id, desk.timers.size]).toEqual(["ten", 0]);
});

test("a seat that can never be reached rebuilds the town three times, and then never again", async () => {
  const desk = new Desk();
  desk.open();
  desk.keeper.want(town("six"));
  await desk.answer(true);
  const built: number[] = [];
  for (let second = 0; second < 400; second++) {
    desk.keeper.wayFailed("figure", "seat");
    desk.pass(1000);
    if (desk.searches.length) built.push(second);
    await desk.answer(true);
  }
  expect(built).toEqual([3, 33, 63]);
  desk.keeper.want(town("seven"));
  await desk.answer(true);
  for (let failure = 0; failure < 3; failure++) desk.keeper.wayFailed("figure", "seat");
  desk.pass(2000);
  expect(desk.searches.length).toBe(1);
});
