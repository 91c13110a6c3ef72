import NumberFlow from "@number-flow/react";
import { uiLocale } from "#src/i18n/credits.ts";
import { formatPrice, priceFormat } from "#src/utils/credits/format.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { prefersReducedMotion } from "#src/utils/reduced-motion.ts";

/** Digits that roll would stand in the wrong order, or not be known to the fonts. */
const staysStill = (text: string) => /[\u0590-\u08ff\u200e\u200f\u061c]|(?![0-9])\p{Nd}/u.test(text);

/** A price whose digits roll to the new one when the cycle changes. */
export function PlanPrice({ price, region }: { price: number; region: Region }) {
  const text = formatPrice(price, region);
  if (staysStill(text) || prefersReducedMotion()) return <span className="text-small tabular-nums">{text}</span>;
  return (
    <span className="text-small tabular-nums">
      <span className="sr-only">{text}</span>
      <NumberFlow aria-hidden value={price / 100} locales={uiLocale()} format={priceFormat(price, region)} />
    </span>
  );
}
