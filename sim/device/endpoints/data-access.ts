import { anything, count, filledText, flag, optional, or, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { dataAccessOf } from "../messengers/data-access.ts";
import { refusedKey } from "../messengers/kinds.ts";
import { type Channel, messengersOf } from "../messengers/store.ts";
import { beginWhatsApp, whatsAppStatus } from "../messengers/whatsapp.ts";
import { ok, refusal } from "../replies.ts";
import { tunnelGrantOf } from "./tunnel-grant.ts";

const AUTH = "/api/v1/channel/:id/:kind/cli-auth";
const WHATSAPP = "/api/v1/channel/whatsapp-cloud/onboarding";
const token = record({ client_id: filledText(200), sequence: count });
const notThere = refusal(404, "no such channel", { code: 95001, type: "not_found" });

const about = (device: Device, id: string | null, answer: (channel: Channel) => Reply): Reply => {
  const channel = messengersOf(device).find(Number(id));
  return channel ? answer(channel) : notThere;
};
const word = (value: unknown) => (typeof value === "string" ? value : undefined);

/** The messengers of an agent whose data it may read, by the names of their services. */
const providersOf = (device: Device, agentId: string | null) =>
  messengersOf(device)
    .channels.filter((channel) => agentId === null || channel.agent_id === agentId)
    .map(({ kind, data_access_status: status }) => ({
      provider: kind,
      sources: [{ kind: "data_access", state: status === "on" ? "active" : "not_connected" }],
    }));

export const dataAccessEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/authgrant/providers", noBody, ({ query }, device) =>
    ok({ providers: providersOf(device, query.get("agent_id")) }),
  ),
  endpoint("POST", `${AUTH}/start`, record({ attempt_token: token }), ({ params, body }, device) =>
    about(device, params.id, (channel) => dataAccessOf(device).begin(channel, body.attempt_token)),
  ),
  endpoint(
    "POST",
    `${AUTH}/retry`,
    or(record({ attempt_token: optional(token) }), {}),
    ({ params, body, headers }, device) =>
      about(device, params.id, (channel) =>
        dataAccessOf(device).begin(
          channel,
          "attempt_token" in body ? body.attempt_token : undefined,
          word(headers["x-feishu-expected-attempt-id"]),
        ),
      ),
  ),
  endpoint(
    "POST",
    `${AUTH}/pause`,
    record({ cancel_through_attempt_token: token }),
    ({ params, body, headers }, device) =>
      about(device, params.id, (channel) =>
        dataAccessOf(device).pause(
          channel,
          body.cancel_through_attempt_token,
          word(headers["x-feishu-expected-attempt-id"]),
        ),
      ),
  ),
  endpoint("GET", `${AUTH}/status`, noBody, ({ params }, device) =>
    about(device, params.id, (channel) => dataAccessOf(device).told(channel, "read")),
  ),
  endpoint("POST", `${AUTH}/check`, noBody, ({ params }, device) =>
    about(device, params.id, (channel) => dataAccessOf(device).told(channel, "check")),
  ),
  endpoint(
    "POST",
    `${WHATSAPP}/start`,
    record({
      agent_id: filledText(200),
      channel_id: optional(count),
      name: optional(filledText(200)),
      phone_number_id: optional(filledText(200)),
      access_token: optional(filledText(4096)),
      app_secret: optional(filledText(4096)),
      coordinated_tunnel: optional(flag),
      tunnel_grant: optional(anything),
    }),
    ({ body }, device) => {
      const { agent_id, channel_id, phone_number_id: app_id, access_token: key, app_secret: secret } = body;
      const messengers = messengersOf(device);
      const refused = refusedKey(key ?? "") ?? refusedKey(secret ?? "");
      if (refused) return refusal(400, refused, { code: 95005 });
      if (body.tunnel_grant) tunnelGrantOf(device).revision ||= 1;
      const known =
        channel_id === undefined
          ? messengers.channels.find((one) => one.kind === "whatsapp_cloud" && one.agent_id === agent_id)
          : messengers.find(channel_id);
      if (!known && (channel_id !== undefined || !app_id)) return notThere;
      const fresh = { mode: "webhook", paired_owner: false, status: "connecting" } as const;
      const channel =
        known ??
        messengers.add({
          kind: "whatsapp_cloud",
          agent_id,
          name: body.name ?? agent_id,
          app_id: app_id ?? "",
          ...fresh,
        });
      if (known && app_id) messengers.change(known, { app_id });
      beginWhatsApp(device, channel);
      return ok(whatsAppStatus(device, channel));
    },
  ),
  endpoint("GET", `${WHATSAPP}/status`, noBody, ({ query }, device) =>
    about(device, query.get("channel_id"), (channel) => ok(whatsAppStatus(device, channel))),
  ),
];
