import type { CreditSubscription } from "#src/services/billing/index.ts";
import { knownCreditResource } from "./use-credit-resource.ts";

/** Where more credits are to be had: nobody can choose a larger plan than the largest. */
export function creditsViewToBuy(): "booster" | "subscribe" {
  const plan = knownCreditResource("running-plan") as CreditSubscription | null | undefined;
  return plan?.plan_code.toLowerCase() === "max" ? "booster" : "subscribe";
}
