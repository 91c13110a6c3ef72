import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { languageTag } from "#src/i18n/index.ts";
import { getRegion, sessionKey, standingNow } from "#src/utils/session/index.ts";
import { openBrowserPage } from "../billing/browser-page.ts";
import { createPortalHandoff, getPortalUrlForRegion } from "../billing/portal.ts";

const OPEN_MS = 15_000;

export const isTolvNotification = ({ kind = "", target }: ServerNotification): boolean =>
  /^tolv\.(subscription|payment)\./.test(kind) || target?.type === "account.credits";

/** The page of the billing portal that a notice is about, by its typed target alone. Null when there is none. */
export function tolvNotificationReturnTo(notification: ServerNotification): string | null {
  const { kind = "", template_key: templateKey, target } = notification;
  if (!isTolvNotification(notification) || templateKey !== kind || !target) return null;
  if (target.path !== undefined && target.path !== null) return null;
  if (target.type === "account.credits") return "/credits?notification_view=credits";
  const id = target.params?.object_id;
  if (typeof id !== "string") return null;
  const reference = encodeURIComponent(id);
  if (kind.startsWith("tolv.subscription.") && target.type === "account.subscription" && /^[1-9]\d{0,18}$/.test(id))
    return `/credits?notification_view=subscription&notification_ref=${reference}`;
  if (kind.startsWith("tolv.payment.") && target.type === "account.order" && /^[\w-]{1,128}$/.test(id))
    return `/payment/success?order_no=${reference}`;
  return null;
}

const opening = new Map<string, Promise<"opened">>();

/** Shows what a billing notice is about, in the browser. Clicks while it opens are one. */
export async function openTolvNotification(notification: ServerNotification): Promise<"opened" | "not_applicable"> {
  if (!isTolvNotification(notification)) return "not_applicable";
  const returnTo = tolvNotificationReturnTo(notification);
  if (!returnTo) throw new Error("Invalid billing notification target");
  const key = `${sessionKey()} ${notification.id}`;
  const running = opening.get(key);
  if (running) return running;
  const started = openPortalAt(returnTo).finally(() => opening.delete(key));
  opening.set(key, started);
  return started;
}

async function openPortalAt(returnTo: string): Promise<"opened"> {
  const { isOver } = standingNow();
  const signal = AbortSignal.timeout(OPEN_MS);
  const requireCurrent = () => {
    signal.throwIfAborted();
    if (isOver()) throw new Error("the account has changed");
  };
  try {
    const isOpen = await openBrowserPage(async () => {
      const { handoff_url: address } = await createPortalHandoff({ returnTo, locale: languageTag(), signal });
      requireCurrent();
      const portal = getPortalUrlForRegion(getRegion());
      if (!portal || URL.parse(address)?.origin !== new URL(portal).origin)
        throw new Error("it isn't the billing portal");
      return address;
    });
    if (!isOpen) throw new Error("the browser didn't open");
    requireCurrent();
    return "opened";
  } catch (error) {
    throw new Error("Unable to open billing notification", { cause: error });
  }
}

/** Marks a notice read. One about billing only once its page has opened, for the same account. */
export async function openNotificationWithRead(
  notification: ServerNotification,
  markRead: () => Promise<void>,
): Promise<void> {
  const { isOver } = standingNow();
  await openTolvNotification(notification);
  if (!isOver()) await markRead();
}
