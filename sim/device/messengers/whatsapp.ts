import { randomBytes } from "node:crypto";
import { awaitOutsideAnswer } from "../../outside-answers.ts";
import type { Device } from "../device.ts";
import { TUNNEL_DOMAIN, tunnelGrantOf } from "../endpoints/tunnel-grant.ts";
import { type Channel, messengersOf } from "./store.ts";

/** What Meta's console is asked for, and who owns the number. */
export function beginWhatsApp(device: Device, channel: Channel): void {
  const messengers = messengersOf(device);
  channel["verify_token"] ??= randomBytes(12).toString("hex");
  channel["phone_number"] ??= `1555010${String(channel.id).padStart(4, "0")}`;
  awaitOutsideAnswer("developers.facebook.com", (as) => {
    if (as && tunnelGrantOf(device).revision) messengers.change(channel, { webhook_verified: true });
  });
  awaitOutsideAnswer(String(channel["phone_number"]), (as) => {
    if (as && channel["webhook_verified"]) messengers.change(channel, { paired_owner: true, status: "online" });
  });
}

export function whatsAppStatus(device: Device, channel: Channel) {
  const isReady = tunnelGrantOf(device).revision > 0;
  const base = `https://${device.sn.toLowerCase()}.${TUNNEL_DOMAIN}`;
  const { verify_token, phone_number, webhook_verified = false, ...shown } = channel;
  return {
    channel: shown,
    tunnel_ready: isReady,
    requires_tunnel_grant: !isReady,
    webhook_verified,
    paired_owner: channel.paired_owner,
    phone_number,
    ...(isReady && { callback_url: `${base}/api/v1/channel/whatsapp-cloud/webhook/${channel.id}`, verify_token }),
  };
}
