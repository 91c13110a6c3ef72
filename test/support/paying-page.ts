import { onTestFinished } from "vitest";
import type { Region } from "#shared/cloud-protocol.ts";
import { persistVornAuthBundle } from "#src/services/account/index.ts";
import { forgetPurchasesWithSession } from "#src/services/payments/forget-with-session.ts";
import { setRegion } from "#src/utils/session/index.ts";
import { signedInPage } from "./signed-in-page.ts";

const ACCOUNTS: Record<Region, string> = { CN: "13800000000", Global: "demo@example.com" };

/** The page of an account of a region, whose browser opens every page to pay on. */
export async function payingPage(region: Region) {
  const { home } = await signedInPage();
  onTestFinished(forgetPurchasesWithSession());
  const cloud = home.clouds[region];
  const signIn = () => persistVornAuthBundle(cloud.signIn(ACCOUNTS[region]), true);
  setRegion(region);
  signIn();
  globalThis.desktop = { ...globalThis.desktop, openExternalChecked: () => Promise.resolve(true) };
  const orders = () => cloud.purchases.all.filter(({ state }) => state !== "quoted");
  return {
    home,
    cloud,
    book: cloud.credits(ACCOUNTS[region]).book,
    owner: cloud.accountId(ACCOUNTS[region]),
    /** All but mere quotes. */
    orders,
    signIn,
  };
}
