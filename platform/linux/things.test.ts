import { expect, test } from "vitest";
import type { AccessibilityBus, Reference } from "./accessible.ts";
import { thingIn } from "./things.ts";

/** What lies in one another at a place, the window first. Like many programs, each only knows the next one. */
function programOf(...things: string[]): AccessibilityBus {
  const known = things.map((thing) => thing.split(": "));
  const one = (at: number): Reference => ["program", known[at] ? `/${at}` : "/null"];
  const placeOf = ([, path]: Reference) => Number(path.slice(1));
  const answers: Record<string, (at: number) => unknown> = {
    GetRoleName: (at) => known[at]?.[0],
    GetAccessibleAtPoint: (at) => one(at + 1),
  };
  const bus = {
    ask: async (asked: Reference, _: string, what: string) => answers[what]?.(placeOf(asked)),
    nameOf: async (asked: Reference) => known[placeOf(asked)]?.[1] ?? "",
    parentOf: async (asked: Reference) => (placeOf(asked) > 0 ? one(placeOf(asked) - 1) : undefined),
    childrenOf: async (asked: Reference) => (known[placeOf(asked) + 1] ? [one(placeOf(asked) + 1)] : []),
    framesWithTitle: async () => [{ frame: one(0), name: "Shop" }],
  };
  return bus as Partial<AccessibilityBus> as AccessibilityBus;
}

test.each([
  [["frame: Shop", "filler", "panel", "push button: Pay 500"], { role: "push button", name: "Pay 500" }],
  [["frame: Shop", "filler", "label: Welcome"], { role: "text", name: "Welcome" }],
  [["frame: Shop", "filler", "drawing area"], undefined],
  [["frame: Shop", "document web: Shop"], undefined],
  [["frame: Shop"], undefined],
])("of %j a click hits %j", async (things, expected) => {
  const window = { id: 1, pid: 1, program: "shop", title: "Shop", bounds: { x: 0, y: 0, width: 9, height: 9 } };
  const thing = await thingIn(programOf(...things), window, { x: 1, y: 1 });
  expect(thing && { role: thing.role, name: thing.name }).toEqual(expected);
});
