import { isRecord } from "#shared/readers.ts";
import { isCreditAmount, normalizeCreditAmounts } from "./amounts.ts";
import { askBilling, BILLING, BillingError } from "./requests.ts";

/** What was used on one day: "2025-03-19" in the time zone that was asked for. */
export type UsageDay = { date: string; total: number };
export type CreditUsageSummary = { total: number; buckets: UsageDay[] };

type Asked = { startTime: string; endTime: string; timeZone: string; signal?: AbortSignal | undefined };

/** What the account was billed for, day by day. Days without any use may be missing. */
export async function fetchCreditUsageSummary(asked: Asked): Promise<CreditUsageSummary> {
  const { startTime, endTime, timeZone, signal } = asked;
  const query = { scope: "usage", bucket: "day", start_time: startTime, end_time: endTime, tz: timeZone };
  const answer = await askBilling("GET", `${BILLING}/ledger/summary`, { query, signal });
  if (!answer.ok) throw new BillingError(`credit usage summary ${answer.status}`, answer);
  const summary = normalizeCreditAmounts(answer.json);
  if (!isRecord(summary) || !Array.isArray(summary["buckets"])) {
    throw new BillingError("usage summary missing buckets[]", answer);
  }
  const amount = (total: unknown): number => {
    if (!isCreditAmount(total)) throw new BillingError("usage summary contains an invalid amount", answer);
    return total;
  };
  const buckets = summary["buckets"].map((bucket: unknown) => {
    if (!isRecord(bucket) || !isDate(bucket["date"])) {
      throw new BillingError("usage summary contains an invalid day", answer);
    }
    return { date: bucket["date"], total: amount(bucket["total"]) };
  });
  return { total: amount(summary["total"]), buckets };
}

/** A day that the calendar has. */
function isDate(value: unknown): value is string {
  if (typeof value !== "string" || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false;
  const midnight = new Date(`${value}T00:00:00Z`);
  return Number.isFinite(midnight.getTime()) && midnight.toISOString().startsWith(value);
}
