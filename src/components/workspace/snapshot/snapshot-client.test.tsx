import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { snapshotClient } from "./snapshot-client.ts";

test.each([
  ["as it is", false],
  ["within an answer", true],
])("a text of a snapshot that comes %s", async (_, otherForms) => {
  const { client, device, files, world, asked } = await clientForTest();
  world.otherForms = otherForms;
  mkdirSync(join(files, "House"));
  const texts = { "Roof.txt": "slates", "plan.json": '{"kind":"text","data":"mine"}' };
  for (const [name, text] of Object.entries(texts)) writeFileSync(join(files, "House", name), text);
  const api = createSnapshotApi(client);
  const [house] = await api.listTargets();
  const { snapshotId } = await api.createManualSnapshot(undefined, house!.id);
  await device.quiet();
  const reads = () => asked().filter((request) => request.includes("/preview")).length;
  for (const node of await api.listFolder(snapshotId, "/")) {
    const before = reads();
    const then = snapshotClient(client, api, snapshotId, node);
    const range = { offset: 0, length: 4096 };
    expect(await then.getFileContent(node.path, { range })).toBe(texts[node.name as keyof typeof texts]);
    // Its beginning tells how it comes. A file of the user's isn't read as a whole for that.
    expect(reads() - before).toBe(2);
  }
});
