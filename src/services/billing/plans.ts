import { factsOf, type Region } from "#shared/regions.ts";
import { finite, isRecord, text } from "#shared/readers.ts";
import { isNonNegativeCreditAmount, normalizeCreditAmounts } from "./amounts.ts";
import { askBilling, BILLING, BillingError, refusedAt } from "./requests.ts";

const PLANS = `${BILLING}/plans`;
const PRICES = ["price_cn_monthly", "price_cn_yearly", "price_intl_monthly", "price_intl_yearly"] as const;

/** Prices are in hundredths of the region's currency; 0 for what can't be bought. */
export type SubscriptionPlan = Record<string, unknown> &
  Record<(typeof PRICES)[number], number> & {
    code: string;
    name: string | undefined;
    /** A higher plan has a higher one. */
    rank: number;
    recommended: boolean;
    /** Credits of each month. */
    monthly_credits: number | undefined;
  };

export function normalizeSubscriptionPlan(value: Record<string, unknown>): SubscriptionPlan {
  const price = (name: (typeof PRICES)[number]) => [name, finite(Number(value[name] ?? 0)) ?? 0] as const;
  const credits = value["monthly_credits"];
  return {
    ...value,
    ...(Object.fromEntries(PRICES.map(price)) as Record<(typeof PRICES)[number], number>),
    code: text(200)(value["code"]) ?? "",
    name: text(200)(value["name"]),
    rank: finite(value["rank"]) ?? 0,
    recommended: value["recommended"] === true,
    monthly_credits: isNonNegativeCreditAmount(credits) ? credits : undefined,
  };
}

/** All plans that there are, the smallest first. */
export async function fetchSubscriptionPlans(): Promise<SubscriptionPlan[]> {
  const answer = await askBilling("GET", PLANS);
  // A cloud that sells none. To ask again wouldn't help.
  if (answer.status === 404) return [];
  if (!answer.ok) throw refusedAt(PLANS, answer);
  const catalogue = normalizeCreditAmounts(answer.json);
  const items = isRecord(catalogue) ? catalogue["items"] : undefined;
  if (!Array.isArray(items)) throw new BillingError("plans response missing items[]", answer);
  return items
    .filter(isRecord)
    .map(normalizeSubscriptionPlan)
    .filter(({ code }) => code)
    .toSorted((one, other) => one.rank - other.rank);
}

export type BillingCycle = "monthly" | "yearly";

export function planPriceForCycle(plan: SubscriptionPlan, cycle: string | undefined, region: Region): number {
  if (cycle !== "monthly" && cycle !== "yearly") return 0;
  return plan[`price_${factsOf(region).prices}_${cycle}`];
}

/** What people call a plan. The cloud's own name counts; a code alone is at least written like one. */
export const subscriptionPlanName = (code: string, name?: string): string =>
  name?.trim() || code.replace(/^./u, (first) => first.toUpperCase());
