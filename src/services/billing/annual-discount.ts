import type { Region } from "#shared/cloud-protocol.ts";
import { planPriceForCycle, type SubscriptionPlan } from "./plans.ts";

type Comparison = { annualBaseline: number; savingsRate: number };

/** What a year costs beside twelve months at today's price. */
export function annualPlanComparison(plan: SubscriptionPlan, region: Region): Comparison | undefined {
  if (plan.code.toLowerCase() === "free") return undefined;
  const [month, year] = [planPriceForCycle(plan, "monthly", region), planPriceForCycle(plan, "yearly", region)];
  const annualBaseline = month * 12;
  if (!(month > 0 && year > 0 && Number.isFinite(annualBaseline + year))) return undefined;
  return { annualBaseline, savingsRate: Math.max(0, (annualBaseline - year) / annualBaseline) };
}

/** The most that a year saves, and whether some plans save less. Nothing when none saves anything. */
export function getAnnualDiscountSummary(
  plans: readonly SubscriptionPlan[],
  region: Region,
): { savingsRate: number; varies: boolean } | undefined {
  const rates = plans.flatMap((plan) => annualPlanComparison(plan, region)?.savingsRate ?? []);
  const savingsRate = Math.max(0, ...rates);
  if (savingsRate === 0) return undefined;
  return { savingsRate, varies: rates.some((rate) => savingsRate - rate > Number.EPSILON) };
}
