import { t } from "#src/i18n/payments.ts";
import type { PaymentCheckout } from "#src/services/payments/checkout.ts";
import { formatCredits } from "#src/utils/credits/format.ts";

/** What an order is about, in words. */
export const checkoutTitle = ({ product, product_type: type }: PaymentCheckout): string => {
  if (type === "cloud_host") return t("payments:device");
  if (type !== "credit_booster") return product.title;
  // The cloud calls a pack by its number of credits.
  const amount = /^\d+(\.\d+)?$/.test(product.title) ? formatCredits(Number(product.title)) : product.title;
  return t("payments:moreCredits", { amount });
};
