import { isRecord, text } from "#shared/readers.ts";
import { openBrowserPage } from "./browser-page.ts";
import { askBilling, refusedAt } from "./requests.ts";
import { CURRENT } from "./subscription.ts";

const RENEW = `${CURRENT}/renew`;

type Renewal = {
  planCode: string;
  billingCycle: string;
  /** Which page of the payment service: the one for phones or the one for computers. */
  channel?: "wap" | "pc";
};

/** Orders the next period of a plan that is paid period by period. It is paid on the page at `redirect_url`. */
export async function renewCurrentSubscription({
  planCode,
  billingCycle,
  channel = "wap",
}: Renewal): Promise<{ success: boolean; redirect_url?: string }> {
  const body = { plan_code: planCode, billing_cycle: billingCycle, channel };
  const answer = await askBilling("POST", RENEW, { body });
  if (!answer.ok) throw refusedAt(RENEW, answer);
  const { success, redirect_url: address } = isRecord(answer.json) ? answer.json : {};
  const redirect = text(8192)(address);
  return { success: success !== false, ...(redirect && { redirect_url: redirect }) };
}

/** Shows the page on which the next period is paid. Whether it was paid only the plan tells afterwards. */
export async function openRenewCheckout(renewal: Renewal): Promise<"opened" | "failed"> {
  try {
    const isOpen = await openBrowserPage(async () => {
      const { success, redirect_url: address } = await renewCurrentSubscription({ channel: "pc", ...renewal });
      if (!success || !address) throw new Error("there is no page to pay on");
      return address;
    });
    return isOpen ? "opened" : "failed";
  } catch (error) {
    console.warn("[credits] renew checkout failed:", error);
    return "failed";
  }
}
