import type { BrowserContextOptions } from "playwright-core";
import type { Region } from "#shared/cloud-protocol.ts";
import { scan } from "#sim/phone/phone.ts";
import { openProfile } from "./pages.ts";
import { homeForTest } from "./simulated-home.ts";

const ACCOUNTS: Record<Region, string> = { CN: "13800000000", Global: "demo@example.com" };

/** The page of a user who has signed in to a region by hand. `prepare` changes the home before that. */
export async function accountPage(
  region: Region,
  prepare: (home: Awaited<ReturnType<typeof homeForTest>>) => void = () => {},
  options: BrowserContextOptions = {},
) {
  const home = await homeForTest({ pages: "out/pages", port: 0 });
  const cloud = home.clouds[region];
  prepare(home);
  const profile = await openProfile({ baseURL: home.ready.url ?? "", ...options });
  const page = await profile.newPage();
  await page.addInitScript((of) => {
    if (!localStorage.getItem("morvane_region")) localStorage.setItem("morvane_region", of);
  }, region);
  await page.goto("/");
  await page.getByText(ACCOUNTS[region]).first().click();
  await page.getByRole("checkbox").first().click();
  await page.getByRole("button", { name: /code/i }).first().click();
  await page.getByRole("button", { name: "246810" }).click();
  const steerable = {
    world: home.world,
    clouds: Object.values(home.clouds),
    devices: home.devices,
    peers: home.peers,
  };
  return {
    home,
    cloud,
    page,
    profile,
    account: ACCOUNTS[region],
    owner: cloud.accountId(ACCOUNTS[region]),
    /** All but mere quotes. */
    orders: () => cloud.purchases.all.filter(({ state }) => state !== "quoted"),
    /** What the phone makes of a code, or of the answer to what it asked. */
    phone: (text: string, how?: string) => scan(steerable, text, how),
  };
}
