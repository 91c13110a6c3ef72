import { count, finite, isRecord, text } from "#shared/readers.ts";
import { uiLocale } from "#src/i18n/index.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { paymentCurrency } from "../payments/money.ts";

type Fields = Record<string, unknown>;
const said = (fields: Fields, name: string): string => text()(fields[name]) ?? "";
const optionalText = <Name extends string>(name: Name, value: string) =>
  (value ? { [name]: value } : {}) as { [key in Name]?: string };
const numberOf = (value: unknown): number => finite(value) ?? 0;

/** The next period is paid already, so none can be bought meanwhile. */
export type CloudHostRenewalWindow = { reason: "already_renewed"; opensAt: string; closesAt: string; orderNo?: string };

export function parseCloudHostRenewalWindow(value: unknown): CloudHostRenewalWindow | undefined {
  if (!isRecord(value) || value["reason"] !== "already_renewed") return undefined;
  const [opensAt, closesAt, orderNo] = [said(value, "opens_at"), said(value, "closes_at"), said(value, "order_no")];
  if (!(Date.parse(closesAt) > Date.parse(opensAt))) return undefined;
  return { reason: "already_renewed", opensAt, closesAt, ...(orderNo.trim() && { orderNo }) };
}

export const cloudHostRenewalDates = ({ opensAt, closesAt }: CloudHostRenewalWindow, locale = uiLocale()) => ({
  start: momentText(opensAt, undefined, locale),
  end: momentText(closesAt, undefined, locale),
});

/** A device that the account rents, with what may be done about it. */
export type ManagedCloudHost = ReturnType<typeof parseManagedCloudHost>;

export function parseManagedCloudHost(value: unknown) {
  const fields = isRecord(value) ? value : {};
  const instanceId = said(fields, "instance_id");
  if (!instanceId) throw new Error("INVALID_MANAGED_HOST");
  const renewalWindow = parseCloudHostRenewalWindow(fields["renewal_window"]);
  const isOn = (name: string) => fields[name] === true;
  return {
    instanceId,
    subscriptionId: said(fields, "subscription_id"),
    deviceSn: said(fields, "device_sn"),
    /** "paid", or "redeem" for one that came with a code. */
    source: said(fields, "source"),
    status: said(fields, "status"),
    /** "provisioning", "starting", "ready", "suspended", "stopped", "expired", "destroying", "destroyed". */
    resourceStatus: said(fields, "resource_status"),
    provisionStep: said(fields, "provision_step"),
    displayName: said(fields, "display_name"),
    productCode: said(fields, "product_code"),
    specCode: said(fields, "spec_code"),
    provider: said(fields, "provider"),
    storageGB: numberOf(fields["storage_gb"]),
    ...optionalText("expiresAt", said(fields, "expires_at")),
    ...optionalText("graceUntil", said(fields, "grace_until")),
    ...(renewalWindow && { renewalWindow }),
    canRenew: isOn("can_renew"),
    canUpgrade: isOn("can_upgrade"),
    canConvert: isOn("can_convert"),
    autoRenew: isOn("auto_renew"),
    refundPending: isOn("refund_pending"),
    orderNo: said(fields, "order_no"),
  };
}

export type CloudHostProduct = {
  code: string;
  title: string;
  /** Products with the same one are the same machine under other terms. */
  specCode?: string;
  storageGB: number;
  cpu: number;
  memoryGB: number;
  currency: string;
  /** For a month, in the smallest units. */
  amount: number;
  provider?: string;
};

export function parseProduct(value: unknown): CloudHostProduct | undefined {
  if (!isRecord(value) || value["billing_cycle"] !== "monthly") return undefined;
  const [code, currency, amount] = [
    said(value, "product_code"),
    paymentCurrency(value["currency"]),
    count(value["amount"]),
  ];
  const storageGB = numberOf(value["storage_gb"]);
  if (!code || !currency || !amount || storageGB <= 0) return undefined;
  return {
    code,
    title: said(value, "display_name"),
    storageGB,
    cpu: numberOf(value["cpu_cores"]),
    memoryGB: numberOf(value["memory_gb"]),
    currency,
    amount,
    ...optionalText("specCode", said(value, "spec_code")),
    ...optionalText("provider", said(value, "provider")),
  };
}

export const isCloudHostOrder = (value: unknown): boolean => isRecord(value) && said(value, "order_no") !== "";

export type CloudHostOrder = ReturnType<typeof parseCloudHostOrder>;

export function parseCloudHostOrder(value: unknown) {
  const fields = isRecord(value) ? value : {};
  const orderNo = said(fields, "order_no");
  if (!orderNo) throw new Error("INVALID_CLOUD_ORDER");
  const refund = isRecord(fields["refund"]) ? fields["refund"] : {};
  return {
    orderNo,
    status: said(fields, "status"),
    fulfillmentStatus: said(fields, "fulfillment_status"),
    instanceId: said(fields, "instance_id"),
    resourceStatus: said(fields, "resource_status"),
    subscriptionId: said(fields, "subscription_id"),
    bindingStatus: said(fields, "binding_status"),
    productCode: said(fields, "product_code"),
    provider: said(fields, "payment_provider") || said(fields, "provider"),
    billingCycle: said(fields, "billing_cycle"),
    operation: said(fields, "operation"),
    quoteId: said(fields, "quote_id"),
    /** Not a number when it isn't sound, so it equals nothing. */
    amount: count(fields["amount"]) ?? NaN,
    currency: paymentCurrency(fields["currency"]) ?? "",
    paymentUrl: said(fields, "payment_url"),
    expiresAt: said(fields, "expires_at"),
    providerSessionStatus: said(fields, "provider_session_status"),
    refundPending: fields["refund_pending"] === true,
    refunded: numberOf(refund["amount"]) > 0 || refund["status"] === "full" || refund["status"] === "partial",
  };
}

/** What another month of a rented device is sold as. Where its own product isn't any more, one of the same machine is. */
export const renewalProduct = (
  { productCode, specCode, provider }: ManagedCloudHost,
  products: readonly CloudHostProduct[],
): CloudHostProduct | undefined =>
  products.find(({ code }) => code === productCode) ??
  products.find((one) => specCode && one.specCode === specCode && (one.provider ?? provider) === provider);

/** What changing to another product costs, as the cloud has worked it out. */
export type CloudChangeQuote = {
  id: string;
  expiresAt: string;
  operation: string;
  subscriptionId: string;
  product: CloudHostProduct;
  price: number;
  credit: number;
  amount: number;
};

export function parseChangeQuote(value: unknown): CloudChangeQuote {
  const fields = isRecord(value) ? value : {};
  const price = isRecord(fields["price"]) ? fields["price"] : {};
  const [list, credit, due] = ["list_amount", "credit_applied", "amount_due"].map((name) => count(price[name]));
  const [id, product] = [said(fields, "quote_id"), parseProduct(fields["product"])];
  if (!id || !product || credit === undefined || due === undefined) throw new Error("INVALID_CLOUD_CHANGE_QUOTE");
  return {
    id,
    expiresAt: said(fields, "expires_at"),
    operation: said(fields, "operation"),
    subscriptionId: said(fields, "subscription_id"),
    product,
    price: list ?? 0,
    credit,
    amount: due,
  };
}
