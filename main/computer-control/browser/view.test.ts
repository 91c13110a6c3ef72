import { expect, test } from "vitest";
import { GuestView } from "./view.ts";

test.each([
  ["z", 2, "undo"],
  ["Z", 2 + 8, "redo"],
  ["Z", 4 + 8, "redo"],
  ["z", 0, undefined],
])("%s with the keys %i held does in a page: %s", (key, modifiers, edit) => {
  const told: Record<string, unknown>[] = [];
  const page = {
    on: () => {},
    onClosed: () => {},
    command: async (_method: string, parameters: Record<string, unknown>) => void told.push(parameters),
  };
  const view = new GuestView({ page, userActs: () => {} } as never);
  view.act([{ kind: "key", what: "down", key, code: "KeyZ", keyCode: 90, repeat: false, modifiers, text: "" }]);
  expect(told[0]?.["commands"]).toEqual(edit && [edit]);
});
