import { finite, isRecord, nullable, openRecord, optional, type ReadBy, text } from "#shared/readers.ts";
import { isCreditAmount, isNonNegativeCreditAmount, normalizeCreditAmounts, sumCredits } from "./amounts.ts";
import { askBilling, BILLING, BillingError, refusedAt } from "./requests.ts";

const POOLS = `${BILLING}/credits/pools`;

const creditPool = openRecord({
  type: text(100),
  amount_initial: finite,
  amount_remaining: finite,
  source: optional(text(200)),
  /** Null for what never expires. */
  expire_at: optional(nullable(text(100))),
});
export type CreditPool = ReadBy<typeof creditPool>;

type ReadPools = {
  pools: CreditPool[];
  /** An older cloud has none. */
  poolsUnavailable?: true;
};

/** All credits of the account, by where they come from. One amount that can't be right makes all of them doubtful. */
export async function readCreditPools(): Promise<ReadPools> {
  const answer = await askBilling("GET", POOLS);
  if (answer.status === 404) return { pools: [], poolsUnavailable: true };
  if (!answer.ok) throw refusedAt(POOLS, answer);
  const page = normalizeCreditAmounts(answer.json);
  const found = isRecord(page) ? page["pools"] : undefined;
  if (!Array.isArray(found)) throw new BillingError("credit pools response missing pools[]", answer);
  const pools = found.map((value) => {
    const pool = creditPool(value);
    if (!pool) throw new BillingError("Invalid credit pool amounts", answer);
    return pool;
  });
  for (const group of Map.groupBy(pools, ({ type }) => type).values()) {
    sumCredits(group.map((pool) => pool.amount_initial));
    sumCredits(group.map((pool) => pool.amount_remaining));
  }
  return { pools };
}

export type CreditPoolSnapshot = ReadPools & {
  /** Whether the account has its monthly credits; null when that isn't known. */
  tolvAccount: true | null;
  monthlyFree?: boolean;
  monthlyFreeAllowance?: number;
  monthlyExpiresAt?: string;
  availableBalance?: number;
  heldCredits?: number;
};

/** The pools, and what else the cloud says of the balance. */
export async function fetchCreditPoolSnapshot(): Promise<CreditPoolSnapshot> {
  const facts: Omit<CreditPoolSnapshot, "pools"> = { tolvAccount: null };
  // Asking for the balances makes the cloud hand out what is due, so they come first.
  await readBalances(facts).catch(() => {});
  return { ...facts, ...(await readCreditPools()) };
}

/** Fills in what it learns; what it has learnt before a failure stays. */
async function readBalances(facts: Omit<CreditPoolSnapshot, "pools">): Promise<void> {
  const { ok, json } = await askBilling("GET", `${BILLING}/balances`);
  const answer = ok ? json : undefined;
  if (!isRecord(answer)) return;
  const { tolv, ...rest } = answer;
  const balances = normalizeCreditAmounts(rest) as Record<string, unknown>;
  const { available_balance: available, held_credits: held } = balances;
  if (isCreditAmount(available)) facts.availableBalance = sumCredits([available]);
  if (isNonNegativeCreditAmount(held)) facts.heldCredits = held;
  if (!isRecord(tolv)) return;
  if (typeof tolv["free_monthly"] === "boolean") facts.monthlyFree = tolv["free_monthly"];
  const [start, end] = [tolv["period_start"], tolv["period_end"]].map((time) => Date.parse(text(100)(time) ?? ""));
  if (tolv["registration_pending"] !== true && Number.isFinite(start) && Number.isFinite(end)) {
    facts.tolvAccount = true;
    facts.monthlyExpiresAt = new Date(end!).toISOString();
  }
  const rule = normalizeCreditAmounts(tolv["rule"]);
  const allowance = isRecord(rule) ? rule["free_monthly_amount"] : undefined;
  if (isNonNegativeCreditAmount(allowance)) facts.monthlyFreeAllowance = allowance;
}
