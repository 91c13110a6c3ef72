import { stat } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { seededDevices } from "../../seeds.ts";
import { chatStateOf, stepsFor } from "../chat/state.ts";

test("the files that the demo's agents speak of lie on their device", async () => {
  for (const { scenario, firstFiles = "" } of seededDevices) {
    const steps = [...(scenario.sessions ?? []).flatMap(({ turns = [] }) => turns), ...scenario.turns].flatMap(
      (turn) => turn.steps,
    );
    for (const { path, size } of steps.flatMap((step) => ("make" in step ? step.make : []))) {
      expect({ path, size: (await stat(join(firstFiles, path))).size }).toEqual({ path, size });
    }
  }
});

test.each([
  ["Plan next week’s dinners from what is in the pantry", "dinner"],
  ["I am planning a party", "plan"],
  ["用英文发送plan", "plan"],
  ["What's for breakfast?", undefined],
  ["Water the plants, please", undefined],
  ["How long is the flight to Lisbon?", "how long"],
])("a stranger who asks “%s” is answered on that", (text, when) => {
  const chat = chatStateOf(0);
  stepsFor(chat, text);
  expect(chat.scripts.find(({ used }) => used)?.when).toBe(when);
});
