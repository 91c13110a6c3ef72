import { count, filledText, flag, optional, record } from "#shared/readers.ts";
import type { Reply } from "../../http/serve.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { kinds } from "../messengers/kinds.ts";
import { type Channel, type Messengers, messengersOf } from "../messengers/store.ts";
import { ok, refusal } from "../replies.ts";

const CHANNEL = "/api/v1/channel/:id";

const notThere = refusal(404, "no such channel", { code: 95001, type: "not_found" });

/** Answers about one channel. */
const about =
  (device: Device, id: string) =>
  (answer: (channel: Channel, messengers: Messengers) => Reply): Reply => {
    const messengers = messengersOf(device);
    const channel = messengers.find(Number(id));
    return channel ? answer(channel, messengers) : notThere;
  };

const ofAgent = (channels: Channel[], agentId: string | null) =>
  channels.filter(({ agent_id: owner }) => agentId === null || owner === agentId);

/** A device tells about each messenger that it knows, and about the channel of this agent there. */
function summaryOf({ channels, traits }: Messengers, agentId: string | null) {
  const own = ofAgent(channels, agentId);
  const rows = kinds.flatMap(([kind, { name, isAbroad }]) => {
    const isBlocked = traits.region === "cn" && isAbroad === true;
    const gate = traits.isOld
      ? { supported: kind !== "whatsapp_cloud" }
      : {
          supported: true,
          backend_supported: true,
          write_allowed: !isBlocked,
          ...(isBlocked && { write_reason: "region_blocked" }),
        };
    const plain = { kind, name, configured: false, status: "configured", paired_owner: false, ...gate };
    const bound = own.filter((channel) => channel.kind === kind);
    if (!bound.length) return [plain];
    return bound.map((channel) => ({
      ...plain,
      configured: true,
      status: channel.status,
      paired_owner: channel.paired_owner,
      channel,
    }));
  });
  const capabilities = [
    "device_im_v1",
    "feishu_dual_region_v1",
    "feishu_absent_binding_v1",
    "channel_absent_binding_v1",
  ];
  return {
    ...(agentId !== null && { agent_id: agentId }),
    region: traits.region,
    ...(!traits.isOld && { capabilities }),
    channels: rows,
  };
}

export const channelEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/channel/summary", noBody, ({ query }, device) =>
    ok(summaryOf(messengersOf(device), query.get("agent_id"))),
  ),
  endpoint("GET", "/api/v1/channel/channels", noBody, ({ query }, device) =>
    ok(ofAgent(messengersOf(device).channels, query.get("agent_id"))),
  ),
  endpoint("GET", `${CHANNEL}/events`, noBody, ({ params, query }, device) =>
    about(
      device,
      params.id,
    )(({ id }, { events }) => ok((events.get(id) ?? []).toReversed().slice(0, Number(query.get("limit")) || 50))),
  ),
  endpoint("POST", `${CHANNEL}/test`, record({ reconnect_revision: optional(count) }), ({ params, body }, device) =>
    about(device, params.id)((channel, messengers) => messengers.test(channel, body.reconnect_revision)),
  ),
  endpoint("POST", `${CHANNEL}/toggle`, record({ enabled: flag }), ({ params, body }, device) =>
    about(
      device,
      params.id,
    )((channel, messengers) => {
      const status = body.enabled ? "online" : "offline";
      return ok(messengers.change(channel, { enabled: body.enabled, status }));
    }),
  ),
  endpoint("POST", `${CHANNEL}/feishu/send`, record({ text: filledText(30_000) }), ({ params, body }, device) =>
    about(
      device,
      params.id,
    )((channel, messengers) => {
      if (!messengers.events.get(channel.id)?.length) return refusal(409, "nobody to write to", { code: 95002 });
      messengers.say(channel, { kind: "manual", direction: "out", payload: body.text });
      return ok();
    }),
  ),
  endpoint("DELETE", CHANNEL, noBody, ({ params }, device) =>
    about(
      device,
      params.id,
    )((channel, messengers) => {
      messengers.remove(channel);
      return ok(messengers.outcomes.get(channel.id) ?? { outcome: "disconnected" });
    }),
  ),
];
