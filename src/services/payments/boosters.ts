import { count, filledText, finite, isRecord, text } from "#shared/readers.ts";
import { isNonNegativeCreditAmount, normalizeCreditAmounts } from "#src/services/billing/amounts.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { paymentCurrency } from "./money.ts";
import type { OrderDesk, ProviderOrder } from "./provider-order.ts";
import { isProvider, type Provider } from "./provider-pages.ts";
import { cloudPaymentRequest } from "./request.ts";
import { assertGlobal } from "./subscription-orders.ts";

export type BoosterPack = {
  code: string;
  name: string;
  credit_amount: number;
  /** In the smallest units. */
  price: number;
  currency: string;
  /** 0 for never. */
  expire_days: number;
};
export type BoosterCatalogue = { packs: BoosterPack[]; plan_eligible: boolean; balance_booster: number };

const MOST_PACKS = 100;
const positive = (value: unknown) => ((finite(value) ?? 0) > 0 ? (value as number) : undefined);
const notNegative = (value: unknown) => Math.max(0, finite(value) ?? 0);

export function parseCreditBoosters(answer: unknown): BoosterCatalogue {
  const catalogue = normalizeCreditAmounts(answer);
  if (!isRecord(catalogue) || !Array.isArray(catalogue["packs"])) throw new Error("INVALID_BOOSTER_CATALOG");
  return {
    packs: catalogue["packs"].slice(0, MOST_PACKS).flatMap((pack): BoosterPack[] => {
      if (!isRecord(pack)) return [];
      const [code, name, currency] = [
        filledText(200)(pack["code"]),
        text(200)(pack["name"]),
        paymentCurrency(pack["currency"]),
      ];
      const [credits, price] = [positive(pack["credit_amount"]), positive(pack["price"])];
      if (!code || name === undefined || !credits || !price || !currency) return [];
      return [{ code, name, credit_amount: credits, price, currency, expire_days: notNegative(pack["expire_days"]) }];
    }),
    plan_eligible: catalogue["plan_eligible"] === true,
    balance_booster: notNegative(catalogue["balance_booster"]),
  };
}

export const fetchCreditBoosters = async (signal?: AbortSignal): Promise<BoosterCatalogue> =>
  parseCreditBoosters(await cloudPaymentRequest("boosters", { signal }));

export type BoosterOrder = ProviderOrder & { code: string; name: string; credits: number; providerStatus: string };

export function parseBoosterOrder(answer: unknown): BoosterOrder {
  const order = normalizeCreditAmounts(answer);
  const fields = isRecord(order) ? order : {};
  const said = (name: string) => text(8192)(fields[name]) ?? "";
  const [id, code, amount] = [said("order_no"), said("booster_code"), count(fields["amount"])];
  const { payment_provider: provider, credit_amount: credits } = fields;
  const currency = paymentCurrency(fields["currency"]);
  if (!id || !code || !isProvider(provider) || !amount || !currency || !isNonNegativeCreditAmount(credits))
    throw new Error("INVALID_BOOSTER_ORDER");
  const state = said("status") || "unknown";
  const isCharged = fields["provider_session_status"] === "complete";
  return {
    id,
    code,
    name: said("name"),
    provider,
    state,
    amount,
    currency,
    credits,
    expiresAt: said("expires_at"),
    paymentUrl: said("payment_url"),
    providerStatus: said("provider_session_status"),
    canRecheck: provider === "paypal" && state === "pending",
    confirming: state === "pending" && isCharged,
    isRefunded: state === "failed" && isCharged,
  };
}

/** Whether PayPal may be used. */
export async function boosterCapabilities(signal?: AbortSignal): Promise<boolean> {
  assertGlobal();
  const answer = await cloudPaymentRequest("payment-capabilities", { signal });
  const fields = isRecord(answer) ? answer : {};
  if (fields["region"] !== "US" || fields["vorn_booster_checkout_enabled"] !== true)
    throw new Error("INTERNATIONAL_BOOSTER_UNAVAILABLE");
  return fields["paypal_checkout_enabled"] === true;
}

const ORDERS = "booster-orders";
const unchanged = (order: BoosterOrder, isSame: boolean): BoosterOrder => {
  if (!isSame) throw new Error("BOOSTER_ORDER_CHANGED");
  return order;
};

/** The same key gives the same order. */
export async function createBooster(
  code: string,
  provider: Provider,
  key: string,
  signal?: AbortSignal,
): Promise<BoosterOrder> {
  assertGlobal();
  const body = { booster_code: code, payment_provider: provider, idempotency_key: key };
  const init = { method: "POST", body, signal, repeatable: true } as const;
  const order = parseBoosterOrder(await cloudPaymentRequest(ORDERS, init));
  return unchanged(order, order.code === code && order.provider === provider);
}

export async function readBooster(
  id: string,
  action?: "cancel" | "resume" | "recheck",
  signal?: AbortSignal,
): Promise<BoosterOrder> {
  assertGlobal();
  const path = `${ORDERS}/${encodeURIComponent(id)}`;
  const answer = action
    ? await cloudPaymentRequest(`${path}/${action}`, { method: "POST", body: {}, signal, repeatable: true })
    : await cloudPaymentRequest(path, { signal });
  const order = parseBoosterOrder(answer);
  return unchanged(order, order.id === id);
}

/** Orders that aren't paid yet, or were paid and brought neither credits nor the money back. */
export async function unfinishedBoosters(signal?: AbortSignal): Promise<BoosterOrder[]> {
  if (regionFacts().paysBy !== "provider") return [];
  const answer = await cloudPaymentRequest(ORDERS, { signal });
  const items = isRecord(answer) ? answer["items"] : undefined;
  return Array.isArray(items) ? items.map(parseBoosterOrder) : [];
}

/** How more credits are ordered. */
export const boosterDesk = (pack: string): OrderDesk<BoosterOrder> => ({
  kind: "booster",
  offersPaypal: boosterCapabilities,
  find: async (signal) =>
    (await unfinishedBoosters(signal)).find(({ code, state }) => code === pack && state === "pending"),
  fits: ({ code }) => code === pack,
  create: (provider, signal) => createBooster(pack, provider, crypto.randomUUID(), signal),
  read: ({ id }, recheck, signal) => readBooster(id, recheck ? "recheck" : undefined, signal),
  resume: ({ id }, signal) => readBooster(id, "resume", signal),
  cancel: ({ id }, signal) => readBooster(id, "cancel", signal),
});
