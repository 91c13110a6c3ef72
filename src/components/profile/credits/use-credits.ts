import { useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useMoment } from "#src/hooks/credits/use-moment.ts";
import {
  fetchCreditPoolSnapshot,
  fetchCurrentSubscription,
  fetchSubscriptionPlans,
} from "#src/services/billing/index.ts";

const readPlan = () => fetchCurrentSubscription();

/** The account's plan; null when it has none. */
export const useCreditPlan = () => useCreditResource("plan", readPlan);
export const usePlanCatalogue = () => useCreditResource("plans", fetchSubscriptionPlans);

/** The account's credits. They are read again when some of them end. */
export function useCreditPools() {
  const pools = useCreditResource("pool-details", fetchCreditPoolSnapshot);
  useMoment(
    pools.data?.pools.map(({ expire_at: end }) => Date.parse(end ?? "")),
    pools.follow,
  );
  return pools;
}
