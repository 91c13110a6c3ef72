import { expect, onTestFinished, test } from "vitest";
import { cloudsForPages } from "#shared/cloud-addresses.ts";
import { type Region, type RegionFacts, REGIONS, regions } from "#shared/regions.ts";
import { boosterPurchase } from "#src/components/profile/credits/wishes.ts";
import { agreementLanguage } from "#src/components/profile/account/agreements/agreements.ts";
import { planPriceForCycle, type SubscriptionPlan } from "#src/services/billing/index.ts";
import { tunnelRegion } from "#src/services/devices/tunnel-access.ts";
import { normalizeAccountPhoneIdentifier } from "#src/utils/account-phone.ts";
import { formatPrice } from "#src/utils/credits/format.ts";
import { getRegion, regionOfPage } from "#src/utils/session/index.ts";

test("a third region needs one record, and all that differs between regions follows it", () => {
  const alps = "Alps" as Region;
  const facts: RegionFacts = { ...regions.Global, paysBy: "scan", currency: "CHF", contracts: "en" };
  Object.assign(regions, { [alps]: facts });
  REGIONS.push(alps);
  const { desktop } = globalThis;
  onTestFinished(() => {
    globalThis.desktop = desktop;
    REGIONS.pop();
    Reflect.deleteProperty(regions, alps);
  });
  const clouds = cloudsForPages({
    MORVANE_CLOUD_GATEWAY_ALPS: "https://alps.example.com",
    MORVANE_PINNED_REGION: "Alps",
  });
  globalThis.desktop = { clouds } as never;
  const plan = { price_cn_monthly: 100, price_intl_monthly: 1900 } as SubscriptionPlan;
  expect({
    region: getRegion(),
    signsInAt: regionOfPage("/signin"),
    price: formatPrice(planPriceForCycle(plan, "monthly", alps), alps).replace(/\s/, " "),
    buys: boosterPurchase({ code: "small", credit_amount: 1, price: 1, currency: "CHF" } as never).way,
    contracts: agreementLanguage(alps),
    phone: normalizeAccountPhoneIdentifier("+41 44 668 18 00", alps),
    tunnels: tunnelRegion(),
  }).toEqual({
    region: alps,
    signsInAt: alps,
    price: "CHF 19",
    buys: "scan",
    contracts: "en",
    phone: "+41 44 668 18 00",
    tunnels: "overseas",
  });
});
