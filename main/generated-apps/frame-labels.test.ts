import { mkdirSync, renameSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { deviceLabelFor } from "./addresses.ts";
import { frameLabels } from "./frame-labels.ts";

/** Answers like the host, and begins anew with each call on the same folder. */
function startLabels() {
  const folder = temporaryFolder();
  let ownerId = "";
  const account = { currentDesktopNotificationSession: () => ({ ownerId }) };
  const start = () => {
    const labelOf = frameLabels({ folder, log: () => {}, account } as never);
    return (owner: string, madeAt?: number, appName = "notes") => {
      ownerId = owner;
      return labelOf("MVT1", appName, madeAt);
    };
  };
  return Object.assign(start, { folder });
}

test("what apps keep in the browser is there for its own account alone, also after a restart", () => {
  const start = startLabels();
  const first = start();
  const [ann, bob] = [first("ann"), first("bob")];
  // What was kept before there were others stays with whoever has kept it.
  expect(ann).toBe(deviceLabelFor("MVT1"));
  expect(bob).not.toBe(ann);
  const next = start();
  expect([next("bob"), next("ann")]).toEqual([bob, ann]);
  writeFileSync(join(start.folder, "app-frames.json"), "{");
  expect([start()("bob"), start()("bob")]).toEqual([bob, bob]);
});

test("notes that can't be read for a moment take nothing that apps have kept from its account", () => {
  const start = startLabels();
  const ann = start()("ann", 1000);
  const file = join(start.folder, "app-frames.json");
  renameSync(file, `${file}.held`);
  mkdirSync(file);
  const next = start();
  expect(next("bob")).not.toBe(ann);
  rmdirSync(file);
  renameSync(`${file}.held`, file);
  expect([next("ann"), start()("ann")]).toEqual([ann, ann]);
});

test("an app with the name of a deleted one finds nothing of it, and one that was brought back finds its own", () => {
  const start = startLabels();
  const before = start();
  const [old, fresh] = [before("ann", 1000), before("ann", 2000)];
  expect(old).toBe(deviceLabelFor("MVT1"));
  expect(fresh).not.toBe(old);
  expect([before("ann", 2000, "budget"), before("bob", 2000)]).not.toContain(fresh);
  const next = start();
  // Who doesn't know when it was made means the one that was there last.
  expect([next("ann"), next("ann", 2000), next("ann", 1000), next("ann")]).toEqual([fresh, fresh, old, old]);
});
