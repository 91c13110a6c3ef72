import { stat } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { seededDevices } from "../../seeds.ts";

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
