import type { LocalServerClient } from "../local-server/index.ts";

let deviceNow: () => LocalServerClient | undefined = () => undefined;
/** Without a device there is nobody to tell it to. */
export const trackOn = (device: typeof deviceNow): void => void (deviceNow = device);

type Properties = Readonly<Record<string, unknown>>;

/**
 * Records that something was used, on the user's own device. It never keeps anybody waiting and never fails. Texts that
 * aren't plain words are left out, whoever gives them.
 */
export function trackEvent(domain: string, name: string, properties: Properties = {}): void {
  void sendLater(domain, name, properties);
}

async function sendLater(...event: [domain: string, name: string, properties: Properties]): Promise<void> {
  const client = deviceNow();
  if (!client) return;
  try {
    const { sendEvent } = await import("./send-event.ts");
    await sendEvent(client, ...event);
  } catch (error) {
    console.debug("[tracking] drop event", event[1], (error as Error | undefined)?.name);
  }
}

/** An opaque id that holds together what belongs to one undertaking. */
export const trackingFlowId = (): string => crypto.randomUUID();

/** Records that the user began to use the application without a device. Only a device keeps such things by now. */
export const trackSessionStartOnce = (): void => {};

/** Records something that the user did with recordings. */
export const trackRecordEvent = (name: string, properties: Properties): void => trackEvent("record", name, properties);

/** What kind of work ran out of credits. */
export type CreditScene = "chat" | "transcription" | "site" | "scheduled_task";

/** Records that the user was told so. */
export const trackCreditInsufficient = (scene: CreditScene): void =>
  trackEvent("credits", "tolv_credits_insufficient", { scene, entry: "credit_gate" });

/** Records something that the user did with apps. */
export const trackSiteEvent = (name: string, properties: Properties): void => trackEvent("site", name, properties);

type Journey = { send_attempt_id?: string; creation_flow_id?: string } & Partial<
  Record<"connector_type" | "hardware_type" | "im_type", string>
>;
const FLOW = /^[\w-]{1,80}$/;

/** Records how far the user came with connecting something from within a chat. */
export function trackChatJourneyEvent(name: string, journey: Journey = {}): void {
  const { send_attempt_id: attempt, creation_flow_id: creation, ...types } = journey;
  if ([attempt, creation].some((id) => id !== undefined && !FLOW.test(id))) return;
  trackEvent("chat", name, {
    entry: "chat",
    ...(attempt && { send_attempt_id: attempt }),
    ...(creation && { creation_flow_id: creation, chat_entry: "app_creation" }),
    ...types,
  });
}
