import type { Region } from "#shared/cloud-protocol.ts";

/** What can be bought. Prices are hundredths of the currency, credits thousandths. */
export const PLANS = [
  { code: "free", name: "Free", monthlyMilli: 100_000, intl: 0, cn: 0 },
  { code: "home", name: "Home", monthlyMilli: 1_000_000, intl: 1000, cn: 6800 },
  { code: "family", name: "Family", monthlyMilli: 3_000_000, intl: 2500, cn: 16_800 },
  { code: "max", name: "Studio", monthlyMilli: 10_000_000, intl: 8000, cn: 56_800 },
] as const;

export const FREE = PLANS[0];
export const planOf = (code: string) => PLANS.find((plan) => plan.code === code) ?? FREE;
/** A year costs a fifth less than its months. */
export const yearly = (price: number): number => (price * 12 * 4) / 5;

export const PACKS = [
  { code: "credits-300", milli: 300_000, intl: 400, cn: 2800 },
  { code: "credits-1000", milli: 1_000_000, intl: 1200, cn: 8000 },
] as const;

export const money = (price: number, region: Region): string =>
  region === "CN" ? `¥${price / 100}` : `$${(price / 100).toFixed(2)}`;
