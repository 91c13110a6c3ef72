import type { PaymentOrder } from "../state.ts";

const PAGES = { stripe: "https://checkout.stripe.com/c/pay/", paypal: "https://www.paypal.com/checkoutnow/" };
const INVOICE = "https://invoice.stripe.com/i/";

/** The provider's page on which an order is paid. */
export const pageOf = ({ id, provider, way }: PaymentOrder): string =>
  (provider === "paypal" ? PAGES.paypal : way === "card" ? INVOICE : PAGES.stripe) + id;
