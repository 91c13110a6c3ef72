import { anything, isRecord, listOrNull } from "#shared/readers.ts";
import {
  parsePaymentCheckout,
  parseUnifiedCapabilities,
  type PaymentCheckout,
  type PaymentCheckoutRequest,
  type UnifiedCheckoutCapabilities,
} from "./checkout.ts";
import { cloudPaymentRequest } from "./request.ts";

const one = (id: string, action = "") => `checkouts/${encodeURIComponent(id)}${action && `/${action}`}`;

export const fetchPaymentCapabilities = async (signal?: AbortSignal): Promise<UnifiedCheckoutCapabilities> =>
  parseUnifiedCapabilities(await cloudPaymentRequest("payment-capabilities", { signal }));

/** What the account hasn't paid yet, or has paid and not got. */
export async function fetchPendingCheckouts(signal?: AbortSignal): Promise<PaymentCheckout[]> {
  const answer = await cloudPaymentRequest("checkouts?state=unfinished", { signal });
  const items = isRecord(answer) ? listOrNull(anything)(answer["items"]) : undefined;
  if (!items) throw new Error("INVALID_CHECKOUT_RESPONSE");
  return items.map(parsePaymentCheckout);
}

/** The same key gives the same checkout, however often it is asked for. */
export const createPaymentCheckout = async (
  request: PaymentCheckoutRequest,
  key: string,
  signal?: AbortSignal,
): Promise<PaymentCheckout> => {
  const body = { idempotency_key: key, request };
  return parsePaymentCheckout(
    await cloudPaymentRequest("checkouts", { method: "POST", body, signal, repeatable: true }),
  );
};

export const fetchPaymentCheckout = async (id: string, signal?: AbortSignal): Promise<PaymentCheckout> =>
  parsePaymentCheckout(await cloudPaymentRequest(one(id), { signal }));

/** "cancel" closes it unless it is paid, so the answer may say "paid". "cashier-access" gives a new code. */
export const actOnPaymentCheckout = async (
  id: string,
  action: "cancel" | "cashier-access",
  signal?: AbortSignal,
): Promise<PaymentCheckout> =>
  parsePaymentCheckout(await cloudPaymentRequest(one(id, action), { method: "POST", signal, repeatable: true }));
