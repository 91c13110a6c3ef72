import type { Region } from "#shared/cloud-protocol.ts";
import type { Account, CloudState, CreditBook } from "../state.ts";
import { pastUses } from "./past-uses.ts";
import { FREE, planOf } from "./plans.ts";

const DAY = 86_400;

export type Entry = {
  id: number;
  at: number;
  kind: "grant" | "purchase" | "usage";
  /** Negative for what was used. */
  milli: number;
  balanceMilli: number;
};
export type Pool = {
  type: "monthly" | "permanent";
  source: string;
  initial: number;
  remaining: number;
  expiresAt: number | undefined;
};
export type Plan = NonNullable<CreditBook["plan"]>;

export const isManual = ({ provider }: Plan): boolean => provider === "wechat" || provider === "alipay";

/** The same day so many months away, or the last one of a shorter month. */
export function monthsLater(seconds: number, months: number): number {
  const from = new Date(seconds * 1000);
  const to = new Date(from);
  to.setUTCMonth(from.getUTCMonth() + months);
  if (to.getUTCDate() !== from.getUTCDate()) to.setUTCDate(0);
  return to.getTime() / 1000;
}
const periodAfter = ({ cycle, endsAt }: Plan) => monthsLater(endsAt, cycle === "yearly" ? 12 : 1);

/** So many days before its end the next period of a plan can be bought. */
export const renewalDays = ({ cycle }: Plan): number => (cycle === "yearly" ? 30 : 14);

/** The credits and plans of one region's accounts. Everything that the cloud tells of them comes from one book each. */
export class Billing {
  /** For tests: what older clouds lack. */
  readonly trouble = { hasNoExactAmounts: false, hasNoPools: false, hasNoLifecycle: false, sellsNoBoosters: false };
  /** Delivers what is due, before anything is told of the books. */
  deliverDue: () => unknown = () => {};
  #isDelivering = false;
  readonly #state: CloudState;
  readonly #now: () => number;
  readonly #region: Region;

  constructor(state: CloudState, now: () => number, region: Region) {
    this.#state = state;
    this.#now = now;
    this.#region = region;
  }

  /** Gives an account a plan that it has had for long. */
  begin({ id: owner }: Account): void {
    if (this.#state.creditBooks.some((book) => book.owner === owner)) return;
    const now = this.#now();
    const endsAt = now + (this.#region === "CN" ? 5 : 14) * DAY;
    this.#state.creditBooks.push({
      owner,
      begunAt: now,
      hasPast: true,
      plan: {
        code: "home",
        cycle: "monthly",
        provider: this.#region === "CN" ? "wechat" : "stripe",
        startsAt: monthsLater(endsAt, -1),
        endsAt,
      },
      bought: [
        { at: now - 90 * DAY, milli: 250_100 },
        { at: now - 20 * DAY, milli: 50_200, expiresAt: now + 60 * DAY },
      ],
      spent: [],
    });
  }

  bookOf(owner: string): CreditBook {
    if (!this.#isDelivering) {
      this.#isDelivering = true;
      this.deliverDue();
      this.#isDelivering = false;
    }
    let book = this.#state.creditBooks.find((one) => one.owner === owner);
    if (!book) {
      book = { owner, begunAt: this.#now(), hasPast: false, bought: [], spent: [] };
      this.#state.creditBooks.push(book);
    }
    this.#renew(book);
    return book;
  }

  /** Whether money will be taken from the account again by itself. */
  renews({ id }: Account): boolean {
    const plan = this.#state.creditBooks.find(({ owner }) => owner === id)?.plan;
    return plan !== undefined && !isManual(plan) && !plan.isCancelled;
  }

  /** What time alone does to a plan. */
  #renew({ plan }: CreditBook): void {
    if (!plan) return;
    while (plan.endsAt <= this.#now()) {
      if (isManual(plan) ? !plan.hasNext : (plan.isCancelled ?? plan.isUnconfirmed)) return;
      const end = periodAfter(plan);
      plan.startsAt = plan.endsAt;
      plan.endsAt = end;
      delete plan.hasNext;
    }
  }

  /** The month whose credits can be used now. */
  month(book: CreditBook): { code: string; startsAt: number; endsAt: number } {
    const now = this.#now();
    const plan = book.plan && book.plan.endsAt > now ? book.plan : undefined;
    let startsAt = plan?.startsAt ?? Date.UTC(new Date(now * 1000).getUTCFullYear(), 0) / 1000;
    const first = startsAt;
    for (let months = 1; monthsLater(first, months) <= now; months++) startsAt = monthsLater(first, months);
    const next = monthsLater(startsAt, 1);
    return { code: plan?.code ?? FREE.code, startsAt, endsAt: plan ? Math.min(next, plan.endsAt) : next };
  }

  uses({ hasPast, begunAt, spent }: CreditBook): { at: number; milli: number }[] {
    return [...(hasPast ? pastUses(begunAt) : []), ...spent];
  }

  pools(book: CreditBook): Pool[] {
    const { code, startsAt, endsAt } = this.month(book);
    const initial = planOf(code).monthlyMilli;
    let used = this.uses(book).reduce((sum, { at, milli }) => sum + (at >= startsAt ? milli : 0), 0);
    const take = (from: number) => {
      const taken = Math.min(from, used);
      used -= taken;
      return from - taken;
    };
    const source = code === FREE.code ? "free_monthly" : "plan_monthly";
    return [
      { type: "monthly", source, initial, remaining: take(initial), expiresAt: endsAt },
      ...book.bought
        .filter(({ expiresAt = Infinity }) => expiresAt > this.#now())
        .map(({ milli, expiresAt }) => ({
          type: "permanent" as const,
          source: "booster",
          initial: milli,
          remaining: take(milli),
          expiresAt,
        })),
    ];
  }

  /** Newest first. The balance after the last entry is what the pools hold together. */
  ledger(book: CreditBook): Entry[] {
    const { startsAt, code } = this.month(book);
    const changes = [
      { at: startsAt, kind: "grant" as const, milli: planOf(code).monthlyMilli },
      ...book.bought.map(({ at, milli }) => ({ at, kind: "purchase" as const, milli })),
      ...this.uses(book).map(({ at, milli }) => ({ at, kind: "usage" as const, milli: -milli })),
    ].toSorted((one, other) => one.at - other.at);
    let balance = this.pools(book).reduce((sum, { remaining }) => sum + remaining, 0);
    return changes
      .map((change, index) => ({ id: index + 1, ...change }))
      .toReversed()
      .map((change) => {
        const entry = { ...change, balanceMilli: Math.max(0, balance) };
        balance -= change.milli;
        return entry;
      });
  }
}
