import { isRecord, text } from "#shared/readers.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { cloudPaymentRequest } from "../payments/request.ts";
import {
  type CloudChangeQuote,
  type CloudHostOrder,
  type CloudHostProduct,
  isCloudHostOrder,
  type ManagedCloudHost,
  parseChangeQuote,
  parseCloudHostOrder,
  parseManagedCloudHost,
  parseProduct,
  renewalProduct,
} from "./records.ts";

const PAGE = 20;
/** Nobody rents more. */
const MOST_PAGES = 50;
const segment = encodeURIComponent;

type Page = { items: unknown[] | undefined; hasMore: unknown };

async function readPage(path: string, at: number, signal?: AbortSignal): Promise<Page> {
  const answer = await cloudPaymentRequest(`${path}?page=${Math.max(1, Math.trunc(at))}&limit=${PAGE}`, { signal });
  const { items, has_more: hasMore } = isRecord(answer) ? answer : {};
  return { items: Array.isArray(items) ? items.slice(0, PAGE) : undefined, hasMore };
}

/** All of them, by their own ids, for pages may move while they are read. */
async function whole<T>(
  path: string,
  { read, idOf, signal }: { read: (page: Page) => T[]; idOf: (item: T) => string; signal?: AbortSignal | undefined },
): Promise<T[]> {
  const found = new Map<string, T>();
  for (let at = 1; at <= MOST_PAGES; at++) {
    const answer = await readPage(path, at, signal);
    for (const item of read(answer)) found.set(idOf(item), item);
    if (answer.hasMore !== true) return [...found.values()];
  }
  throw new Error("CLOUD_ACCESS_INVENTORY_INCOMPLETE");
}

/** Every device that the account rents or has rented. Who may work with what depends on it, so it is whole or fails. */
export const managedInventory = (signal?: AbortSignal): Promise<ManagedCloudHost[]> =>
  whole("cloud-host/managed-hosts", {
    read: ({ items, hasMore }) => {
      if (!items || typeof hasMore !== "boolean") throw new Error("CLOUD_ACCESS_INVENTORY_INVALID");
      return items.map(parseManagedCloudHost);
    },
    idOf: ({ instanceId }) => instanceId,
    signal,
  });

/** The same with whether each can really be renewed: something has to be sold for it. */
export async function rentedDevices(
  signal?: AbortSignal,
  known?: CloudHostProduct[],
): Promise<{ hosts: ManagedCloudHost[]; products: CloudHostProduct[] }> {
  const [products, hosts] = await Promise.all([known ?? fetchCloudHostProducts(signal), managedInventory(signal)]);
  const mayRenew = (host: ManagedCloudHost) => host.canRenew && renewalProduct(host, products) !== undefined;
  return { products, hosts: hosts.map((host) => ({ ...host, canRenew: mayRenew(host) })) };
}

export const fetchManagedCloudHost = async (instance: string, signal?: AbortSignal): Promise<ManagedCloudHost> =>
  parseManagedCloudHost(await cloudPaymentRequest(`cloud-host/managed-hosts/${segment(instance)}`, { signal }));

export async function fetchCloudHostProducts(signal?: AbortSignal): Promise<CloudHostProduct[]> {
  const scans = regionFacts().paysBy === "scan";
  const answer = await cloudPaymentRequest(`cloud-host/products${scans ? "?checkout_mode=unified_qr" : ""}`, {
    signal,
  });
  const items = isRecord(answer) ? answer["items"] : undefined;
  if (!Array.isArray(items)) throw new Error("INVALID_CLOUD_PRODUCTS");
  return items
    .slice(0, 100)
    .map(parseProduct)
    .filter((product) => product !== undefined)
    .filter(({ provider }) => scans || provider === "stripe" || provider === "paypal");
}

/** Whether what is rented with a card can go on with PayPal. */
export async function fetchPayPalCloudHostConversionEnabled(signal?: AbortSignal): Promise<boolean> {
  if (regionFacts().paysBy !== "provider") return false;
  const answer = await cloudPaymentRequest("payment-capabilities", { signal });
  return (
    isRecord(answer) &&
    text(20)(answer["region"])?.toUpperCase() === "US" &&
    answer["paypal_checkout_enabled"] === true &&
    answer["paypal_cloud_host_convert_enabled"] === true
  );
}

export async function fetchCloudChangeQuote(
  host: ManagedCloudHost,
  product: CloudHostProduct,
  operation: "upgrade" | "convert",
  signal?: AbortSignal,
): Promise<CloudChangeQuote> {
  const scans = regionFacts().paysBy === "scan";
  const body = {
    instance_id: host.instanceId,
    product_code: product.code,
    operation,
    ...(scans ? { checkout_mode: "unified_qr" } : { provider: product.provider }),
  };
  const path = "cloud-host/change-quotes";
  const answer = await cloudPaymentRequest(path, { method: "POST", body, signal, repeatable: true });
  const quote = parseChangeQuote(answer);
  const isSound =
    isRecord(answer) &&
    answer["instance_id"] === host.instanceId &&
    quote.operation === operation &&
    (operation === "convert" ? quote.subscriptionId !== "" : quote.subscriptionId === host.subscriptionId) &&
    quote.product.code === product.code &&
    quote.product.provider === product.provider &&
    quote.price === quote.product.amount &&
    quote.price === quote.credit + quote.amount &&
    Number.isFinite(Date.parse(quote.expiresAt));
  if (!scans && !isSound) throw new Error("INVALID_CLOUD_CHANGE_QUOTE");
  return quote;
}

/** The newest first. One that can't be read is left out and hides none of the others. */
export const fetchCloudHostOrders = (signal?: AbortSignal): Promise<CloudHostOrder[]> =>
  whole("cloud-host/orders", {
    read: ({ items }) => {
      if (!items) throw new Error("INVALID_CLOUD_ORDERS");
      return items.filter(isCloudHostOrder).map(parseCloudHostOrder);
    },
    idOf: ({ orderNo }) => orderNo,
    signal,
  });

export const fetchCloudHostOrder = async (orderNo: string, signal?: AbortSignal): Promise<CloudHostOrder> => {
  const order = parseCloudHostOrder(await cloudPaymentRequest(`cloud-host/orders/${segment(orderNo)}`, { signal }));
  if (order.orderNo !== orderNo) throw new Error("INVALID_CLOUD_ORDER");
  return order;
};

/**
 * Asks the cloud to make a device again that was paid and didn't come. The same key gives the same attempt. Answers how
 * far that is.
 */
export async function recoverCloudProvision(orderNo: string, key: string, signal?: AbortSignal): Promise<string> {
  const path = `cloud-host/orders/${segment(orderNo)}/recover-provision`;
  const asked = key ? { method: "POST" as const, body: { idempotency_key: key }, repeatable: true } : {};
  const answer = await cloudPaymentRequest(path, { ...asked, signal });
  const { order_no: no, state } = isRecord(answer) ? answer : {};
  const said = text(100)(state);
  if (no !== orderNo || !said) throw new Error("INVALID_CLOUD_RECOVERY");
  return said;
}
