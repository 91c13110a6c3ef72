import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { deviceLabelFor } from "./addresses.ts";
import { frameLabels } from "./frame-labels.ts";

test("what apps keep in the browser is there for its own account alone, also after a restart", () => {
  const folder = temporaryFolder();
  let ownerId = "";
  const account = { currentDesktopNotificationSession: () => ({ ownerId }) };
  const start = () => frameLabels({ folder, log: () => {}, account } as never);
  const labelFor = (owner: string, labelOf: ReturnType<typeof start>) => {
    ownerId = owner;
    return labelOf("MVT1");
  };
  const first = start();
  const [ann, bob] = [labelFor("ann", first), labelFor("bob", first)];
  // What was kept before there were others stays with whoever has kept it.
  expect(ann).toBe(deviceLabelFor("MVT1"));
  expect(bob).not.toBe(ann);
  const next = start();
  expect([labelFor("bob", next), labelFor("ann", next)]).toEqual([bob, ann]);
});
