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
  const { client, device, files, world } = await clientForTest();
  world.otherForms = otherForms;
  mkdirSync(join(files, "House"));
  const texts = { "Roof.txt": "slates", "plan.json": '{"kind":"text","data":"mine"}' };
  for (const [name, text] of Object.entries(texts)) writeFileSync(join(files, "House", name), text);
  const api = createSnapshotApi(client);
  const [house] = await api.listTargets();
  const { snapshotId } = await api.createManualSnapshot(undefined, house!.id);
  await device.quiet();
  for (const node of await api.listFolder(snapshotId, "/")) {
    const then = snapshotClient(client, api, snapshotId, node);
    const range = { offset: 0, length: 4096 };
    expect(await then.getFileContent(node.path, { range })).toBe(texts[node.name as keyof typeof texts]);
  }
});
