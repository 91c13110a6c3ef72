import { t } from "#src/i18n/payments.ts";
import type { PaymentCheckout } from "#src/services/payments/checkout.ts";

/** What an order is about, in words. */
export const checkoutTitle = ({ product, product_type: type }: PaymentCheckout): string => {
  if (type === "cloud_host") return t("payments:device");
  return type === "credit_booster" ? t("payments:moreCredits", { amount: product.title }) : product.title;
};
