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

/** Devices in the cloud, for a month each. */
export const HOSTS = [
  { code: "cloud-s", name: "Tolv Cloud S", storageGb: 64, cpu: 2, memoryGb: 4, intl: 900, cn: 5900 },
  { code: "cloud-m", name: "Tolv Cloud M", storageGb: 256, cpu: 4, memoryGb: 8, intl: 1900, cn: 12_900 },
] as const;
export const hostProduct = (code: string | undefined) => HOSTS.find((one) => one.code === code);

export const money = (price: number, region: Region): string =>
  region === "CN" ? `¥${price / 100}` : `$${(price / 100).toFixed(2)}`;
