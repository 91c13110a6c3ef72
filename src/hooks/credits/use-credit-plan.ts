import {
  type CreditSubscription,
  fetchCurrentSubscription,
  fetchCurrentSubscriptionOptional,
} from "#src/services/billing/index.ts";
import { type CreditResource, useCreditResource } from "./use-credit-resource.ts";

const readPlan = () => fetchCurrentSubscription();
const readRunningPlan = () => fetchCurrentSubscriptionOptional();

/** The account's plan; null when it has none. */
export const useCreditPlan = (): CreditResource<CreditSubscription | null> => useCreditResource("plan", readPlan);

/** Follows the plan for as long as a chat says that there are no credits. It never ends the sign-in. */
export const useChatCreditPlan = (): CreditResource<CreditSubscription | null> =>
  useCreditResource("running-plan", readRunningPlan);
