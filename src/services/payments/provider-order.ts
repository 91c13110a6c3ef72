import type { OrderKind } from "./begun-orders.ts";
import type { Provider } from "./provider-pages.ts";

/** Something that is paid on a provider's page, whatever is bought. */
export type ProviderOrder = {
  id: string;
  provider: Provider;
  /** "pending", "paid", "canceled", "expired", "failed". */
  state: string;
  /** In the smallest units. */
  amount: number;
  currency: string;
  expiresAt: string;
  /** Empty when it has to be asked for. */
  paymentUrl: string;
  /** The provider may know more than the cloud does. */
  canRecheck: boolean;
  /** The provider has the money, and what was bought isn't there yet. */
  confirming: boolean;
  /** It was paid and couldn't be delivered, so the money goes back. */
  isRefunded: boolean;
};

/** How one kind of thing is ordered. */
export type OrderDesk<Order extends ProviderOrder = ProviderOrder> = {
  kind: OrderKind;
  /** Whether PayPal may be used; fails where nothing can be bought. */
  offersPaypal(signal: AbortSignal): Promise<boolean>;
  /** What is bought is that PayPal takes the money from now on. */
  onlyPaypal?: boolean;
  /** The account's unfinished order, whatever it is for. */
  find(signal: AbortSignal): Promise<Order | undefined>;
  /** Whether the order is for what the user wants. */
  fits(order: Order): boolean;
  create(provider: Provider, signal: AbortSignal): Promise<Order>;
  read(order: Order, recheck: boolean, signal: AbortSignal): Promise<Order>;
  /** The same order with the address of its page. */
  resume(order: Order, signal: AbortSignal): Promise<Order>;
  cancel(order: Order, signal: AbortSignal): Promise<Order>;
};
