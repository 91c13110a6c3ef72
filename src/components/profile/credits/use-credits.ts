import { type CreditResource, useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useMoment } from "#src/hooks/credits/use-moment.ts";
import {
  type CreditPoolSnapshot,
  fetchCreditPoolSnapshot,
  fetchSubscriptionPlans,
} from "#src/services/billing/index.ts";
import { fetchPaymentCapabilities } from "#src/services/payments/checkout-calls.ts";

const readCapabilities = () => fetchPaymentCapabilities();
export const usePaymentCapabilities = () => useCreditResource("payment-capabilities", readCapabilities);
export const usePlanCatalogue = () => useCreditResource("plans", fetchSubscriptionPlans);

/** The account's credits. They are read again when some of them end, and when a new month brings others. */
export function useCreditPools(): CreditResource<CreditPoolSnapshot> {
  const pools = useCreditResource("pool-details", fetchCreditPoolSnapshot);
  const { data } = pools;
  useMoment(
    data && [...data.pools.map((pool) => pool.expire_at), data.monthlyExpiresAt].map((end) => Date.parse(end ?? "")),
    pools.follow,
  );
  return pools;
}
