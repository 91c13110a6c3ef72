import { PORTALS_MARK } from "#shared/cloud-addresses.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { isRecord, readJson, text } from "#shared/readers.ts";
import { languageTag } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { servedSetting } from "#src/utils/served-setting.ts";
import { openBrowserPage } from "./browser-page.ts";
import { askBilling, refusedAt } from "./requests.ts";

const HANDOFF = "/api/vorn/v1/auth/portal-handoff";

/** The billing portal's address, by whose origin a page of it is known. */
export function getPortalUrlForRegion(region: Region): string | undefined {
  const host = desktop();
  if (host) return host.clouds?.[region]?.portal;
  const served = readJson(servedSetting(PORTALS_MARK) ?? "", (value) => (isRecord(value) ? value : undefined));
  const address = text(2048)(served?.[region]);
  return address && URL.canParse(address) ? address : undefined;
}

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

/** Shows the billing portal in the browser, where plans and credits are bought. Answers whether it opened. */
export async function openBillingPortal(wanted: Omit<Wanted, "returnTo"> = {}): Promise<boolean> {
  try {
    return await openBrowserPage(async () => {
      const handoff = await createPortalHandoff({ ...wanted, returnTo: "/credits", locale: languageTag() });
      return handoff.handoff_url;
    });
  } catch (error) {
    console.warn("[credits] the billing portal didn't open:", error);
    return false;
  }
}
