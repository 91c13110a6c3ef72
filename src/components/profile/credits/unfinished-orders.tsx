import { useEffect, useEffectEvent, useRef } from "react";
import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { type CreditResource, useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { useTranslation } from "#src/i18n/payments.ts";
import { noteOrder } from "#src/services/payments/begun-orders.ts";
import { unfinishedBoosters } from "#src/services/payments/boosters.ts";
import { fetchPendingCheckouts } from "#src/services/payments/checkout-calls.ts";
import { pendingSubscriptionPayment } from "#src/services/payments/subscription-orders.ts";
import { CREDIT_BALANCE_CHANGED_EVENT } from "#src/utils/credits/balance-changed.ts";
import { regionFacts } from "#src/utils/session/index.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { type AccountOrder, isUnfinished, ofCheckout, ofPayment } from "./account-orders.ts";
import { lookAtBegunOrders } from "./order-ends.ts";

const LOOK_EVERY_MS = 5000;

export type UnfinishedOrder = Pick<AccountOrder, "id" | "state" | "money" | "again">;

/** What the cloud lists as unfinished, and what it lists nowhere but was begun here. */
export async function readUnfinished(): Promise<AccountOrder[]> {
  const listed = (await listOrders()).filter(({ isRent }) => !isRent);
  // Some were begun elsewhere. Whoever saw them here hears here what has become of them.
  listed.filter(isUnfinished).forEach(noteOrder);
  const others = (await lookAtBegunOrders(listed.filter(isUnfinished))).filter(({ isRent }) => !isRent);
  return [...listed, ...others];
}

async function listOrders(): Promise<AccountOrder[]> {
  if (regionFacts().paysBy === "scan") return (await fetchPendingCheckouts()).map(ofCheckout);
  const [plan, boosters] = await Promise.all([pendingSubscriptionPayment(), unfinishedBoosters()]);
  return [...(plan ? [plan] : []), ...boosters].map(ofPayment);
}

const readAnew = () => void window.dispatchEvent(new Event(CREDIT_BALANCE_CHANGED_EVENT));

/** A new read makes the running one outdated, so on a slow line none would ever end. */
const followUnlessRead = ({ loading, follow }: CreditResource<unknown>) => {
  if (!loading) follow();
};

/**
 * Orders are paid with a phone or in another window, too: while some are listed, they are read again and again. Whoever
 * shows what they bring hears when one has gone or is paid, and again and again while a paid one is listed.
 */
export function useOrdersFollowed(
  orders: CreditResource<UnfinishedOrder[]>,
  onSettled: () => void,
  onAwaited = onSettled,
): void {
  const { data } = orders;
  useLookAgain(Boolean(data?.length) && LOOK_EVERY_MS, () => {
    // What is paid can be there at any moment.
    if (data?.some(({ state }) => state !== "unpaid")) onAwaited();
    followUnlessRead(orders);
  });
  const before = useRef<string[]>([]);
  const settle = useEffectEvent(onSettled);
  useEffect(() => {
    const listed = (data ?? []).map(({ id, state }) => `${id} ${state}`);
    const isSettled = before.current.some((order) => !listed.includes(order));
    before.current = listed;
    if (isSettled) settle();
  }, [data]);
}

/** While a paid order is listed, what it `changes` is followed, too. */
export function useUnfinishedOrders(changes: CreditResource<unknown>[]): CreditResource<UnfinishedOrder[]> {
  const orders = useCreditResource("unfinished-orders", readUnfinished);
  useOrdersFollowed(orders, readAnew, () => changes.forEach(followUnlessRead));
  return orders;
}

type OrdersProps = {
  orders: UnfinishedOrder[] | undefined;
  nameOf?: (code: string) => string;
  onGoOn: (purchase: Purchase) => void;
};

/** What was ordered and isn't paid, or is paid and isn't there yet. */
export function UnfinishedOrders({ orders = [], nameOf = (code) => code, onGoOn }: OrdersProps) {
  const { t } = useTranslation("payments");
  if (!orders.length) return null;
  return (
    <InfoPanel title={t("unfinished.title")}>
      {orders.map(({ id, money, state, again }) => {
        const purchase = again(nameOf);
        return (
          <div key={id} className="flex min-h-15 items-center gap-4 border-b border-line py-2.5 last:border-b-0">
            <div className="min-w-0 flex-1">
              <div className="text-small font-medium wrap-anywhere">{purchase.title}</div>
              <div className="text-footnote text-secondary">
                {state === "owed" || state === "refunded"
                  ? t(state === "owed" ? "undelivered" : "refunded", { amount: money })
                  : t(state === "settingUp" ? "unfinished.settingUp" : "unfinished.waits")}
              </div>
            </div>
            <span className="text-small tabular-nums">{money}</span>
            <span className="flex min-w-24 justify-end">
              {state !== "refunded" && (
                <Button
                  size="sm"
                  variant="outline"
                  aria-label={t("unfinished.payNamed", { title: purchase.title })}
                  onClick={() => onGoOn(purchase)}
                >
                  {t("unfinished.pay")}
                </Button>
              )}
            </span>
          </div>
        );
      })}
    </InfoPanel>
  );
}
