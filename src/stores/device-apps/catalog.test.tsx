import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { entryFor, load } from "./catalog.ts";

test("a list of apps that couldn't be read again is no fresh one", async () => {
  const { device } = await connectedPage();
  const client = getCurrentLocalServerClient()!;
  const entry = entryFor(device.sn);
  await load(client, entry, "normal");
  const { apps = [] } = entry.snapshot;
  device.fail("GET /api/v1/apps", { status: 500 });
  await load(client, entry, "afterChange");
  expect(entry.snapshot).toEqual({ apps, status: "ready" });
  await load(client, entry, "normal");
  // Each reading makes records of its own.
  expect(entry.snapshot.apps).not.toBe(apps);
  expect(entry.snapshot.apps).toEqual(apps);
});
