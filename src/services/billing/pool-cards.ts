import { milliCredits, sumCredits } from "./amounts.ts";
import type { CreditPool } from "./pools.ts";

/** The kinds that stand by themselves, in their order. Whatever else a cloud hands out is put together. */
const KINDS = ["monthly", "daily", "experience", "permanent"] as const;
type Kind = (typeof KINDS)[number] | "other";

/** Credits of one kind that end together. */
export type CreditPoolBatch = {
  /** Undefined when they never end, or when nobody knows. */
  expireAt: string | undefined;
  noExpiry: boolean;
  remaining: number;
  initial: number;
};
export type CreditPoolCard = {
  type: Kind;
  remaining: number;
  initial: number;
  /** What ends first comes first. */
  batches: CreditPoolBatch[];
};

function expiryOf({ type, expire_at: given }: CreditPool): Pick<CreditPoolBatch, "expireAt" | "noExpiry"> {
  const time = Date.parse(given ?? "");
  if (Number.isFinite(time)) return { expireAt: new Date(time).toISOString(), noExpiry: false };
  return { expireAt: undefined, noExpiry: type === "permanent" && given === null };
}

const lastly = ({ expireAt, noExpiry }: CreditPoolBatch) => expireAt ?? (noExpiry ? "~~" : "~");

function batchesOf(pools: readonly CreditPool[]): CreditPoolBatch[] {
  const groups = Map.groupBy(pools, (pool) => lastly({ ...expiryOf(pool), remaining: 0, initial: 0 }));
  return [...groups]
    .toSorted(([one], [other]) => (one < other ? -1 : 1))
    .map(([, together]) => ({ ...expiryOf(together[0]!), ...sumOf(together) }));
}

const sumOf = (pools: readonly CreditPool[]) => ({
  remaining: sumCredits(pools.map((pool) => pool.amount_remaining)),
  initial: sumCredits(pools.map((pool) => pool.amount_initial)),
});

/**
 * One card for each kind of credits. Monthly ones always have theirs, so that a month that is used up stays in sight; its
 * allowance says how much there would be. A kind whose sums can't be exact is left out.
 */
export function buildPoolCards(pools: readonly CreditPool[], monthlyAllowance = 0): CreditPoolCard[] {
  const kindOf = ({ type }: CreditPool): Kind => KINDS.find((kind) => kind === type) ?? "other";
  const groups = Map.groupBy(pools, kindOf);
  return ([...KINDS, "other"] as const).flatMap((type) => {
    const group = groups.get(type) ?? [];
    try {
      const sum = group.length ? sumOf(group) : { remaining: 0, initial: type === "monthly" ? monthlyAllowance : 0 };
      if (sum.remaining <= 0 && type !== "monthly") return [];
      const left = group.filter((pool) => pool.amount_remaining > 0);
      return [{ type, ...sum, batches: batchesOf(left.length ? left : group) }];
    } catch {
      return [];
    }
  });
}

export type CreditPoolProgress = { ratio: number; tone: "exhausted" | "warning" | "brand" };

/** How much of it is left. Undefined where that can't be told. */
export function creditPoolProgress({
  initial,
  remaining,
}: Pick<CreditPoolCard, "initial" | "remaining">): CreditPoolProgress | undefined {
  try {
    const whole = milliCredits(initial);
    if (whole <= 0) return undefined;
    const left = Math.min(whole, Math.max(0, milliCredits(remaining)));
    const ratio = left / whole;
    return { ratio, tone: left === 0 ? "exhausted" : ratio <= 0.2 ? "warning" : "brand" };
  } catch {
    return undefined;
  }
}
