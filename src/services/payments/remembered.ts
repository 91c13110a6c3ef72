import {
  filledText,
  finite,
  optional,
  plainRecord,
  type Reader,
  type ReadBy,
  readJson,
  record,
  text,
} from "#shared/readers.ts";
import { sessionKey, subscribeRegion, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import type { PaymentCheckoutRequest } from "./checkout.ts";
import { PURCHASE_KEYS } from "./forget-with-session.ts";

/*
 * What keeps one purchase from becoming two: who buys is known by a key that was stored before anything was asked. A
 * reload finds it again; other windows and later starts find the unfinished order in the cloud.
 */

/** What the storage of this window doesn't take. It lives as long as the page. */
const unstored = new Map<string, string>();

const remembered_ = record({
  /** Goes with the order, so that the cloud opens it only once. */
  key: filledText(100),
  /** The order that was opened for it. */
  checkoutId: optional(text(400)),
  /** An unpaid order for something else, which has to be closed first. */
  closingCheckoutId: optional(text(400)),
});
export type RememberedPurchase = ReadBy<typeof remembered_>;

export const cloudPurchaseScope = (): string => `${PURCHASE_KEYS}${sessionKey()}:`;

/** Equal purchases have equal keys. The same one at another occasion, such as the next period, is another purchase. */
const rememberKey = (request: PaymentCheckoutRequest, occasion = "") =>
  cloudPurchaseScope() +
  JSON.stringify([occasion, Object.entries(request).toSorted(([one], [other]) => (one < other ? -1 : 1))]);

function read<T>(key: string, reader: Reader<T>): T | undefined {
  let stored: string | null | undefined;
  try {
    stored = sessionStorage.getItem(key);
  } catch {}
  return readJson(unstored.get(key) ?? stored ?? "", reader);
}

function write(key: string, value: unknown): void {
  const json = JSON.stringify(value);
  unstored.set(key, json);
  try {
    sessionStorage.setItem(key, json);
    unstored.delete(key);
  } catch {}
}

function remove(key: string): void {
  unstored.delete(key);
  try {
    sessionStorage.removeItem(key);
  } catch {}
}

export const remembered = (request: PaymentCheckoutRequest, occasion?: string): RememberedPurchase | undefined =>
  read(rememberKey(request, occasion), remembered_);
export const remember = (
  request: PaymentCheckoutRequest,
  purchase: RememberedPurchase,
  occasion?: string,
): RememberedPurchase => {
  write(rememberKey(request, occasion), purchase);
  return purchase;
};
export const forget = (request: PaymentCheckoutRequest, occasion?: string): void =>
  remove(rememberKey(request, occasion));

const shown = record({
  request: plainRecord,
  occasion: text(400),
  /** What the user has agreed to pay, in the smallest units. */
  amount: finite,
  currency: text(3),
  title: text(400),
  details: optional(text(1000)),
});
/** The purchase whose dialog is open in this window. */
export type ShownPurchase = Omit<ReadBy<typeof shown>, "request"> & { request: PaymentCheckoutRequest };

const shownKey = () => `${cloudPurchaseScope()}shown`;
/** After a reload it opens again. */
export const shownPurchase = (): ShownPurchase | undefined => read(shownKey(), shown) as ShownPurchase | undefined;
export const showPurchase = (purchase: ShownPurchase | undefined): void =>
  purchase ? write(shownKey(), purchase) : remove(shownKey());

// What was stored goes with the session, too: `forget-with-session.ts` runs in every page.
subscribeSessionEpochBoundary(() => unstored.clear());
subscribeRegion(() => unstored.clear());
