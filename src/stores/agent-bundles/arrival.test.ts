import { expect, test } from "vitest";
import { followArrival, type Wish } from "./arrival.ts";

/** A device whose job has these states, one after the other; the last one stays. */
function deviceWith(states: (string | Error)[], cancelledAs?: string) {
  const calls: string[] = [];
  const client = {
    getAgentImportJob: async () => {
      const state = states.length > 1 ? states.shift()! : states[0]!;
      if (state instanceof Error) throw state;
      return { status: state };
    },
    cancelAgentImportJob: async () => {
      calls.push("cancel");
      if (cancelledAs) states.splice(0, states.length, cancelledAs);
      return {};
    },
    decideAgentImport: async (_: string, { decision }: Record<string, unknown>) => {
      calls.push(String(decision));
      states.splice(0, states.length, "completed");
      return {};
    },
  };
  return { client, calls };
}

test.each<[string, (string | Error)[], string | undefined, string, string[]]>([
  [
    "goes on after words of a newer device and lost answers",
    ["polishing", new Error("lost"), "completed"],
    undefined,
    "completed",
    [],
  ],
  ["ends when the device falls silent", [new Error("away")], undefined, "unclear", []],
  ["is taken back", ["polishing"], "cancelled", "cancelled", ["cancel"]],
  ["has arrived when the stop comes too late", ["polishing"], "completed", "completed", ["cancel"]],
  ["ends also when the device ignores the stop", ["polishing"], "polishing", "unclear", ["cancel"]],
])("an agent on its way %s", async (_, states, cancelledAs, end, called) => {
  const { client, calls } = deviceWith(states, cancelledAs);
  const wish: Wish = { isStopped: false };
  const around = { onAsked: () => {}, pause: async () => void (wish.isStopped = cancelledAs !== undefined) };
  expect([await followArrival(client, "job", wish, around), calls]).toEqual([end, called]);
});

test("a device that has an agent of the same name asks, and goes on with the answer", async () => {
  const { client, calls } = deviceWith(["importing", "waiting_for_decision"]);
  const wish: Wish = { isStopped: false };
  const onAsked = (isAsked: boolean) => void (wish.decision = isAsked ? "replace" : undefined);
  expect(await followArrival(client, "job", wish, { onAsked, pause: async () => {} })).toBe("completed");
  expect(calls).toEqual(["replace"]);
});
