import { expect, onTestFinished, test } from "vitest";
import { showNoticesWith } from "#src/utils/notices.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { installStoreAsset } from "#src/services/app-store/orders.ts";
import { followDeviceAttempt, installRecommendedApp, updateRecommendedApp, type UpdateOutcome } from "./actions.ts";
import { buildRecommendedApps, type StoreCard } from "./sources.ts";
import { loadStore, useAppStore } from "./store.ts";

/** The store of a device, as somebody sees it who has just opened the page. */
async function storePage() {
  const page = await connectedPage();
  const client = getCurrentLocalServerClient()!;
  const notices: string[] = [];
  const tell = (text: string) => void notices.push(text);
  onTestFinished(showNoticesWith({ info: tell, warning: tell, error: tell, success: tell }));
  await loadStore(client);
  const cardOf = (slug: string) =>
    buildRecommendedApps(useAppStore.getState().sources).find(
      (item): item is StoreCard => item.kind === "qapp" && item.qapp.slug === slug,
    )!;
  const { holds } = page.home.world;
  const goOnWith = (slug: string) => void holds.held(`store ${slug}`).then(() => holds.release(`store ${slug}`));
  const installed = async () =>
    (await client.listInstalledStoreQapps()).map(({ slug, version }) => `${slug} ${version}`);
  const orders = async () => (await client.listStoreQappInstalls()).length;
  return { ...page, client, notices, cardOf, goOnWith, installed, orders };
}

const INSTALL = "POST /agent/v1/api/store/assets/qapp-soup-of-the-day/install";
const DISPATCH = "POST /api/v1/store/dispatch";
test.each([
  [INSTALL, "reset"],
  [INSTALL, "lost-answer"],
  [DISPATCH, "reset"],
  [DISPATCH, "lost-answer"],
  ["GET /api/v1/store/qapps/installs", "reset"],
] as const)("one press installs once, and tells the truth: %s, %s", async (request, cut) => {
  const { home, cardOf, goOnWith, installed, orders } = await storePage();
  home.world.cuts.next(request, cut);
  goOnWith("soup-of-the-day");
  const card = cardOf("soup-of-the-day");
  const first = installRecommendedApp(card);
  // A second press begins nothing.
  expect(await installRecommendedApp(card)).toBe("skipped");
  const isTold = (await first) === "installed";
  const isThere = (await installed()).includes("soup-of-the-day 1.2");
  expect({ isThere, orders: await orders() }).toEqual({ isThere: isTold, orders: isTold ? 1 : 0 });
});

test("a changed app is only updated when its owner agrees, and each failure has its sentence", async () => {
  const { device, notices, cardOf, goOnWith, installed } = await storePage();
  const update = (slug: string, agrees = false): Promise<UpdateOutcome> => {
    goOnWith(slug);
    return updateRecommendedApp(cardOf(slug), { confirmCustomized: agrees });
  };
  expect(await update("chore-wheel")).toBe("needs_confirmation");
  expect([notices, await installed()]).toEqual([[], expect.arrayContaining(["chore-wheel 1.0"])]);
  await loadStore(getCurrentLocalServerClient()!);
  expect(await update("chore-wheel", true)).toBe("updated");
  expect(await installed()).toContain("chore-wheel 1.3");
  device.storeFault = "disk_full";
  goOnWith("bike-garage");
  expect(await installRecommendedApp(cardOf("bike-garage"))).toBe("failed");
  expect(notices).toEqual(["Chore wheel was updated to 1.3", "It couldn’t be installed: your device’s disk is full"]);
});

test("what another computer installs is followed to its end, also when the page was left for a moment", async () => {
  const { client, home, cardOf } = await storePage();
  const { key, qapp } = cardOf("soup-of-the-day");
  const { arch } = useAppStore.getState().sources!;
  await client.runStoreDispatch(
    (await installStoreAsset(key, { device_sn: client.deviceSn, target: { arch } })) as never,
  );
  await home.world.holds.held(`store ${qapp.slug}`);
  await loadStore(client);
  const [attempt] = useAppStore.getState().sources!.attempts;
  let isThere = true;
  followDeviceAttempt(attempt!, () => isThere);
  isThere = false;
  followDeviceAttempt(attempt!, () => true);
  home.world.holds.release(`store ${qapp.slug}`);
  await expect.poll(() => cardOf(qapp.slug).installedSlug).toBe(qapp.slug);
});
