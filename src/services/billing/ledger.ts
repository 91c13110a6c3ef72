import { isRecord } from "#shared/readers.ts";
import { getAiAccessTokenOptional } from "#src/services/account/index.ts";
import { isCreditAmount, normalizeCreditAmounts } from "./amounts.ts";
import { askBilling, BILLING, BillingError, refusedAt, type TokenGetter } from "./requests.ts";
import { type CreditSubscription, fetchCurrentSubscriptionOptional } from "./subscription.ts";

const LEDGER = `${BILLING}/ledger`;

/** One change of the balance, with all that the cloud says of it. */
export type CreditLedgerEntry = Record<string, unknown>;
export type CreditLedgerPage = Record<string, unknown> & { items: CreditLedgerEntry[] };

export type LedgerQuery = {
  direction?: string;
  limit?: number;
  startTime?: string;
  endTime?: string;
  /** Where the page before ended. */
  afterId?: number | string;
  afterCreatedAt?: string;
};

export async function fetchCreditLedgerWithToken(
  asked: LedgerQuery,
  getAccessToken: TokenGetter,
): Promise<CreditLedgerPage> {
  const query = {
    direction: asked.direction ?? "all",
    limit: String(asked.limit ?? 20),
    start_time: asked.startTime || undefined,
    end_time: asked.endTime || undefined,
    after_id: asked.afterId === undefined ? undefined : String(asked.afterId),
    after_created_at: asked.afterCreatedAt || undefined,
  };
  const answer = await askBilling("GET", LEDGER, { query, getAccessToken });
  if (!answer.ok) throw refusedAt(LEDGER, answer, answer.body.slice(0, 200));
  const page = normalizeCreditAmounts(answer.json);
  if (!isRecord(page) || !Array.isArray(page["items"])) {
    throw new BillingError("ledger response missing items[]", answer);
  }
  return page as CreditLedgerPage;
}

/** For what goes on without an answer: it never ends the sign-in. */
export const fetchCreditLedgerOptional = (asked: LedgerQuery = {}): Promise<CreditLedgerPage> =>
  fetchCreditLedgerWithToken(asked, getAiAccessTokenOptional);

export type CreditOverview = {
  balance: number | null;
  updatedAt: string | null;
  latest?: CreditLedgerEntry;
  subscription: CreditSubscription | null;
  /** It couldn't be read. */
  subscriptionUnavailable?: true;
};

/** The balance as the newest entry of the ledger has it, and the plan. */
export async function fetchCloudCreditOverviewWith(
  fetchLedger: (asked: LedgerQuery) => Promise<CreditLedgerPage>,
  fetchSubscription: () => Promise<CreditSubscription | null>,
): Promise<CreditOverview> {
  const [latest] = (await fetchLedger({ direction: "all", limit: 1 })).items;
  const balance = latest?.["balance_after"];
  const updatedAt = latest?.["created_at"];
  const overview: CreditOverview = {
    balance: isCreditAmount(balance) ? balance : null,
    updatedAt: typeof updatedAt === "string" ? updatedAt : null,
    ...(latest && { latest }),
    subscription: null,
  };
  try {
    overview.subscription = await fetchSubscription();
  } catch (error) {
    console.warn("[credits] fetchCurrentSubscription failed:", error);
    overview.subscriptionUnavailable = true;
  }
  return overview;
}

export const fetchCloudCreditOverviewOptional = (): Promise<CreditOverview> =>
  fetchCloudCreditOverviewWith(fetchCreditLedgerOptional, () => fetchCurrentSubscriptionOptional());
