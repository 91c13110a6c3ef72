import { expect, test } from "vitest";
import { demoScenario } from "./demo.ts";
import { scenario, unreadableStep } from "./read.ts";

const turnOf = (...steps: unknown[]) => ({ name: "one turn", turns: [{ steps }] });

test("a scenario in JSON is read as it was written", () => {
  const odd = turnOf({ say: "a", holdAfter: 3, hold: "mid" }, { drop: "cut", refuse: 2 }, { hold: "x" }, { frame: {} });
  for (const written of [demoScenario, odd]) {
    const plain = JSON.parse(JSON.stringify(written)) as object;
    expect(scenario(plain)).toMatchObject(plain);
  }
});

test("a typing error in a step refuses the scenario and is named", () => {
  const deep = { approve: "sure?", on: { yes: [{ say: "a" }], no: [{ sya: "b" }] } };
  expect([turnOf({ say: "a" }, { sya: "b" }), turnOf(deep), turnOf({ wait: -1 })].map(scenario)).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(unreadableStep(turnOf({ say: "a" }, { sya: "b" }))).toBe('step 2: {"sya":"b"}');
});
