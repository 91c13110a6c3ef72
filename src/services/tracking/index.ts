import type { LocalServerClient } from "../local-server/index.ts";

type Around = {
  /** The device that is connected. */
  device: () => LocalServerClient | undefined;
  /** Whether the makers may hear of what is used: the account has agreed when it signed in, and not refused since. */
  mayTellCloud: () => boolean;
};
let around: Around = { device: () => undefined, mayTellCloud: () => false };
export const trackWith = (given: Around): void => void (around = given);

type Properties = Readonly<Record<string, unknown>>;

type TrackEventOptions = { transport?: "cloud-direct" };

/**
 * Records that something was used: on the user's own device, or, as long as there is none, with the makers. It never
 * keeps anybody waiting and never fails. Texts that aren't plain words are left out, whoever gives them.
 */
export function trackEvent(
  domain: string,
  name: string,
  properties: Properties = {},
  options: TrackEventOptions = {},
): void {
  void sendLater(domain, name, properties, options);
}

async function sendLater(
  domain: string,
  name: string,
  properties: Properties,
  { transport }: TrackEventOptions,
): Promise<void> {
  const client = transport === "cloud-direct" ? undefined : around.device();
  try {
    if (client) {
      const { sendEvent } = await import("./send-event.ts");
      await sendEvent(client, domain, name, properties);
    } else if (around.mayTellCloud()) {
      const { sendCloudDirectEvent } = await import("./secure/send.ts");
      await sendCloudDirectEvent({ domain, name, properties });
    }
  } catch (error) {
    console.debug("[tracking] drop event", domain, name, (error as Error | undefined)?.name);
  }
}

/** An opaque id that holds together what belongs to one undertaking. */
export const trackingFlowId = (): string => crypto.randomUUID();

let hasStarted = false;
/** Records that the user began to use the application without a device. */
export function trackSessionStartOnce(): void {
  if (hasStarted) return;
  hasStarted = true;
  trackEvent("app", "tolv_app_sessionstart");
}

/** Records something that the user did with recordings. */
export const trackRecordEvent = (name: string, properties: Properties): void => trackEvent("record", name, properties);

/** Records something that the user did with the library. */
export const trackContextEvent = (name: string): void => trackEvent("context", name);

/** What kind of work ran out of credits. */
export type CreditScene = "chat" | "transcription" | "site" | "scheduled_task";

/** Records that the user was told so. */
export const trackCreditInsufficient = (scene: CreditScene): void =>
  trackEvent("credits", "tolv_credits_insufficient", { scene, entry: "credit_gate" }, { transport: "cloud-direct" });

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
