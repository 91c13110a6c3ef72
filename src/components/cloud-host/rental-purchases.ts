import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import { t } from "#src/i18n/rental.ts";
import { fetchCloudChangeQuote } from "#src/services/cloud-hosts/calls.ts";
import { cloudHostDesk } from "#src/services/cloud-hosts/order-desk.ts";
import type { CloudHostProduct, ManagedCloudHost } from "#src/services/cloud-hosts/records.ts";
import type { PaymentCheckoutRequest } from "#src/services/payments/checkout.ts";
import { regionFacts } from "#src/utils/session/index.ts";

const factsOf = ({ storageGB, memoryGB }: CloudHostProduct) =>
  t("rental:facts", { storage: storageGB, memory: memoryGB });
const occasionOf = ({ instanceId, expiresAt = "" }: ManagedCloudHost) => `${instanceId} ${expiresAt}`;

/** A new device, or another month of one that the account has. */
export function rentPurchase(
  product: CloudHostProduct,
  products: readonly CloudHostProduct[],
  host?: ManagedCloudHost,
  /** What the user calls it. */
  name = "",
): Purchase {
  const { code, amount, currency } = product;
  const title = t(host ? "rental:renewTitle" : "rental:rentTitle", { device: name || product.title });
  const common = { title, details: factsOf(product) };
  const operation = host ? "renew" : "create";
  const of = host && { subscriptionId: host.subscriptionId };
  if (regionFacts().paysBy === "provider") {
    const paypal = products.some((one) => one.code === code && one.provider === "paypal");
    const desk = cloudHostDesk({ productCode: code, operation, ...of }, paypal);
    return { way: "provider", ...common, agreed: { amount, currency }, desk };
  }
  const request: PaymentCheckoutRequest = {
    product_type: "cloud_host",
    intent: operation,
    product_code: code,
    ...(host && { subscription_id: host.subscriptionId }),
  };
  return { way: "scan", ...common, ...(host && { occasion: occasionOf(host) }), terms: { request, amount, currency } };
}

/** Another product for a device that the account has. Only the cloud says what that costs. */
export function changePurchase(product: CloudHostProduct, host: ManagedCloudHost): Purchase {
  const title = t("rental:changeTitle", { device: product.title });
  const details = factsOf(product);
  const ask = (signal: AbortSignal) => fetchCloudChangeQuote(host, product, "upgrade", signal);
  if (regionFacts().paysBy === "provider") {
    const { code: productCode } = product;
    const { subscriptionId } = host;
    return {
      way: "quoted",
      title,
      details,
      ask,
      deskFor: ({ id: quoteId }) =>
        cloudHostDesk({ productCode, operation: "upgrade", subscriptionId, quoteId }, false),
    };
  }
  return {
    way: "scan",
    title,
    details,
    occasion: occasionOf(host),
    terms: async (signal) => {
      const quote = await ask(signal);
      const request: PaymentCheckoutRequest = {
        product_type: "cloud_host",
        intent: "change",
        product_code: product.code,
        subscription_id: host.subscriptionId,
        quote_id: quote.id,
      };
      const { amount, credit, price, product: quoted } = quote;
      return { request, amount, credit, price, currency: quoted.currency };
    },
  };
}

/** The same device, paid with PayPal from now on. What is left of its month counts. */
export function conversionPurchase(product: CloudHostProduct, host: ManagedCloudHost): Purchase {
  return {
    way: "quoted",
    title: t("rental:convertTitle", { device: product.title }),
    details: factsOf(product),
    ask: (signal) => fetchCloudChangeQuote(host, product, "convert", signal),
    // It may go on under another subscription.
    deskFor: ({ id: quoteId, subscriptionId }) =>
      cloudHostDesk({ productCode: product.code, operation: "convert", subscriptionId, quoteId }, true),
  };
}
