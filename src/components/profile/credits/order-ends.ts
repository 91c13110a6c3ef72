import { t } from "#src/i18n/payments.ts";
import { listNotifications } from "#src/services/notifications/feed.ts";
import {
  areRentsShown,
  type BegunOrder,
  begunOrders,
  endOrder,
  isOrderShown,
} from "#src/services/payments/begun-orders.ts";
import { CloudPaymentError } from "#src/services/payments/request.ts";
import { CREDIT_BALANCE_CHANGED_EVENT } from "#src/utils/credits/balance-changed.ts";
import { hasNotificationCentre } from "#src/utils/notification-centre.ts";
import { tellUser } from "#src/utils/notices.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { type AccountOrder, isUnfinished, orderTitle, readOrder } from "./account-orders.ts";

/** Whether the cloud has told of the refund by itself. */
async function isToldByCloud({ numbers }: AccountOrder): Promise<boolean> {
  if (!hasNotificationCentre()) return false;
  const { items } = await listNotifications({ limit: 50 }).catch(() => ({ items: [] }));
  return items.some(
    ({ kind, target }) => kind === "tolv.payment.refunded" && numbers.includes(String(target?.params?.object_id)),
  );
}

async function tellEnd(order: AccountOrder): Promise<void> {
  const isBack = order.state === "refunded";
  const isKnown = isBack && (await isToldByCloud(order));
  if (!(await endOrder(order)) || isKnown || order.state === "closed") return;
  const title = () => orderTitle(order);
  if (isBack) {
    const text = () => t("payments:ended.refunded", { title: title(), amount: order.money });
    tellWaiting("warning", text, { id: `refunded ${order.numbers.join()}` });
  } else tellUser("success", t("payments:ended.ready", { title: title() }));
  window.dispatchEvent(new Event(CREDIT_BALANCE_CHANGED_EVENT));
}

/** Reads one by its number, and tells its end unless a dialog does. Undefined when it is over or can't be read. */
async function lookAt(begun: BegunOrder): Promise<AccountOrder | undefined> {
  const standing = standingNow();
  try {
    const order = await readOrder(begun);
    if (standing.isOver()) return undefined;
    if (isUnfinished(order)) return order;
    if (order.isFollowed && areRentsShown()) await endOrder(order);
    else if (!isOrderShown(order)) await tellEnd(order);
  } catch (error) {
    if (standing.isOver()) return undefined;
    // Gateways say so of what they can't find the way to; only the cloud has a word for it.
    if (error instanceof CloudPaymentError && error.status === 404 && error.code !== "unknown") await endOrder(begun);
    else console.warn("[payments] an order can't be read now:", error);
  } finally {
    standing.end();
  }
  return undefined;
}

/** How the orders stand that were begun on this computer, but for those that have been `read` already. */
export async function lookAtBegunOrders(read: readonly BegunOrder[] = []): Promise<AccountOrder[]> {
  const isRead = (order: BegunOrder) => read.some(({ kind, id }) => kind === order.kind && id === order.id);
  const found = await Promise.all(
    begunOrders()
      .filter((order) => !isRead(order))
      .map(lookAt),
  );
  return found.filter((order) => order !== undefined);
}
