import { isRecord } from "#shared/readers.ts";

/*
 * Credits are exact to one thousandth. Numbers with a fraction aren't, so the cloud sends whole thousandths beside each
 * amount, and sums are made of those.
 */

const MILLI = "_milli";
/** Below it each thousandth has a number of its own. */
const SURELY_EXACT = 2 ** 42 * 1000;
/** The records of audits and payment providers stay as they came. */
const UNTOUCHED = new Set(["detail", "metadata"]);

/** The amount to show for whole thousandths. Fails where no number stands for it exactly. */
export function displayCredits(milli: number): number {
  const amount = milli / 1000 + 0;
  if (Math.abs(milli) < SURELY_EXACT) return amount;
  const size = Math.abs(milli);
  const exact = `${milli < 0 ? "-" : ""}${Math.floor(size / 1000)}.${String(size % 1000).padStart(3, "0")}`;
  if (Math.round(amount * 1000) !== milli || amount.toFixed(3) !== exact) {
    throw new RangeError("Credit amount exceeds the exact display range");
  }
  return amount;
}

/** The whole thousandths of an amount that is shown. */
export function milliCredits(amount: number): number {
  const milli = Math.round(amount * 1000);
  if (!Number.isSafeInteger(milli)) throw new RangeError("Credit amount exceeds the exact display range");
  return milli;
}

/** The exact total. Fails rather than answer one that is nearly right. */
export function sumCredits(amounts: readonly number[]): number {
  let total = 0;
  for (const amount of amounts) {
    total += milliCredits(amount);
    if (!Number.isSafeInteger(total)) throw new RangeError("Credit amount exceeds the exact display range");
  }
  return displayCredits(total);
}

export const isCreditAmount = (value: unknown): value is number => Number.isFinite(value);
export const isNonNegativeCreditAmount = (value: unknown): value is number => isCreditAmount(value) && value >= 0;

function exactAmount(milli: unknown): number {
  if (typeof milli !== "string" || !/^-?\d+$/.test(milli)) throw new Error("Invalid milli-credit amount");
  const whole = Number(milli);
  if (!Number.isSafeInteger(whole)) throw new RangeError("Credit amount exceeds the supported display range");
  return displayCredits(whole);
}

/** A copy of an answer in which each amount is the exact one. Older clouds send whole credits and nothing beside them. */
export function normalizeCreditAmounts(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(normalizeCreditAmounts);
  if (!isRecord(value)) return value;
  const copy: Record<string, unknown> = {};
  const besides: string[] = [];
  for (const name of Object.keys(value)) {
    const field = value[name];
    const isPlain = typeof field !== "object" || field === null || UNTOUCHED.has(name);
    const kept = isPlain ? field : normalizeCreditAmounts(field);
    // A field of this name would otherwise change what the copy is.
    if (name === "__proto__") Object.defineProperty(copy, name, { value: kept, enumerable: true });
    else copy[name] = kept;
    if (name.endsWith(MILLI)) besides.push(name);
  }
  for (const name of besides) {
    const shown = name.slice(0, -MILLI.length);
    if (Object.hasOwn(copy, shown)) copy[shown] = exactAmount(value[name]);
  }
  return copy;
}
