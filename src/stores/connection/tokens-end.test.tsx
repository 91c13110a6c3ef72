import { expect, test } from "vitest";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";

test("when the home's clock goes on, tokens end: after weeks new ones come by themselves, after more than a month none", async () => {
  const { home } = await connectedPage();
  const list = async () => (await getCurrentLocalServerClient()?.getFileList("/"))?.content;
  await home.world.putForward(29 * 86_400_000);
  expect(await list()).toEqual([]);
  expect(home.world.journal.entries.map(({ reason }) => reason)).toContain("no valid token");
  await home.world.putForward(31 * 86_400_000);
  await expect(list()).rejects.toMatchObject({ name: "SessionBoundaryError" });
});
