import { isRecord, text } from "#shared/readers.ts";
import { uiLocale } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { askBilling, refusedAt } from "./requests.ts";

const HANDOFF = "/api/vorn/v1/auth/portal-handoff";

type Wanted = { returnTo: string; planCode?: string | undefined; billingCycle?: string | undefined };
export type PortalHandoff = Record<string, unknown> & { handoff_url: string; requestId: string | undefined };

/** An address at which the region's billing portal already knows who comes. It works once. */
export async function createPortalHandoff({
  locale,
  signal,
  ...wanted
}: Wanted & { locale?: string; signal?: AbortSignal }): Promise<PortalHandoff> {
  const body = { return_to: wanted.returnTo, plan_code: wanted.planCode, billing_cycle: wanted.billingCycle, locale };
  const answer = await askBilling("POST", HANDOFF, { body, signal });
  const { code, data, request_id: requestId } = isRecord(answer.json) ? answer.json : {};
  const address = isRecord(data) ? text(8192)(data["handoff_url"]) : undefined;
  if (!answer.ok || code !== "ok" || !isRecord(data) || !address) {
    throw refusedAt(HANDOFF, answer, answer.body.slice(0, 300));
  }
  return { ...data, handoff_url: address, requestId: text(400)(requestId) };
}

/** Only pages that nobody between can read or change. On this computer itself there is nobody between. */
function isSafePage(address: string): boolean {
  const url = URL.parse(address);
  if (!url || url.username || url.password) return false;
  return url.protocol === "https:" || (url.protocol === "http:" && /^(127(\.\d+){3}|localhost)$/.test(url.hostname));
}

/** Shows the billing portal in the browser, where plans and credits are bought. Answers whether it opened. */
export async function openBillingPortal(wanted: Omit<Wanted, "returnTo"> = {}): Promise<boolean> {
  // Browsers open a window only within the click.
  const window = desktop() ? undefined : globalThis.open("about:blank");
  if (window) window.opener = null;
  try {
    const { handoff_url: address } = await createPortalHandoff({ ...wanted, returnTo: "credits", locale: uiLocale() });
    if (!isSafePage(address)) throw new Error("the billing portal has no safe address");
    const host = desktop();
    if (host) return (await host.openExternalChecked?.(address)) === true;
    if (!window || window.closed) return false;
    window.location.replace(address);
    return true;
  } catch (error) {
    window?.close();
    console.warn("[credits] the billing portal didn't open:", error);
    return false;
  }
}
