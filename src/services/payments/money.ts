import { uiLocale } from "#src/i18n/index.ts";

/** A currency that amounts can be written in. */
export function paymentCurrency(value: unknown): string | undefined {
  if (typeof value !== "string" || !/^[A-Za-z]{3}$/.test(value)) return undefined;
  return value.toUpperCase();
}

/** An amount in the smallest units of its currency, as people write it. */
export function paymentMoney(amount: number, currency: string, options: Intl.NumberFormatOptions = {}): string {
  try {
    const style = { style: "currency", currency, currencyDisplay: "narrowSymbol" } as const;
    const digits = new Intl.NumberFormat(uiLocale(), style).resolvedOptions().maximumFractionDigits ?? 2;
    const isWhole = amount % 10 ** digits === 0;
    const format = new Intl.NumberFormat(uiLocale(), {
      ...style,
      minimumFractionDigits: isWhole ? 0 : digits,
      ...options,
    });
    return format.format(amount / 10 ** digits);
  } catch {
    return `${currency} ${amount}`;
  }
}
