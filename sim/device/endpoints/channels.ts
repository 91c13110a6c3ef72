import { count, filledText, flag, optional, type ReadBy, record } from "#shared/readers.ts";
import type { Reply } from "../../http/serve.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { hostedOf } from "../messengers/hosted.ts";
import { kinds, refusedKey } from "../messengers/kinds.ts";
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

/** Those that belong to a chat stand in no list. */
const ofAgent = (channels: Channel[], agentId: string | null) =>
  channels.filter((channel) => !channel["created_via_chat"] && (agentId === null || channel.agent_id === agentId));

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

const typedKeys = record({
  agent_id: filledText(200),
  name: optional(filledText(200)),
  bot_id: optional(filledText(400)),
  secret: optional(filledText(400)),
  client_id: optional(filledText(400)),
  client_secret: optional(filledText(400)),
  card_template_id: optional(filledText(400)),
  channel_id: optional(count),
  expected_absent: optional(flag),
  expected_revision: optional(count),
});

/** Keys that say so are refused; of the others nothing is told again. */
function saveKeys(device: Device, kind: string, typed: ReadBy<typeof typedKeys>): Reply {
  const messengers = messengersOf(device);
  const { agent_id, name = agent_id, bot_id, client_id, secret, client_secret, ...expected } = typed;
  const bound = messengers.channels.find((channel) => channel.kind === kind && channel.agent_id === agent_id);
  if (bound ? expected.expected_absent || expected.expected_revision !== bound.revision : !expected.expected_absent)
    return refusal(409, "the channel has changed", { code: 95009 });
  const refused = refusedKey(`${secret ?? client_secret}`);
  if (refused) return refusal(400, refused, { code: 95005, type: "credential", reason: refused });
  const fresh = { app_id: bot_id ?? client_id ?? "", has_secret: true, paired_owner: false };
  if (!bound) return ok(messengers.add({ kind, agent_id, name, ...fresh }));
  messengers.takeKey(bound.id, "valid");
  return ok(messengers.change(bound, fresh));
}

export const channelEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/channel/summary", noBody, ({ query }, device) => {
    hostedOf(device).refresh();
    return ok(summaryOf(messengersOf(device), query.get("agent_id")));
  }),
  endpoint("GET", "/api/v1/channel/channels", noBody, ({ query }, device) => {
    hostedOf(device).refresh();
    return ok(ofAgent(messengersOf(device).channels, query.get("agent_id")));
  }),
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
  endpoint("POST", `${CHANNEL}/pairing/start`, noBody, ({ params }, device) =>
    about(
      device,
      params.id,
    )((channel, messengers) => {
      messengers.startPairing(channel);
      return ok({ instruction_key: "channel.pairing.message_bot", platform_name: channel.kind });
    }),
  ),
  endpoint("POST", `${CHANNEL}/pairing/confirm`, record({ code: filledText(64) }), ({ params, body }, device) =>
    about(
      device,
      params.id,
    )((channel, messengers) =>
      messengers.confirmPairing(channel, body.code)
        ? ok({ paired_owner: true, channel })
        : refusal(400, "wrong code", { code: 95002 }),
    ),
  ),
  endpoint("PUT", "/api/v1/channel/wecom", typedKeys, ({ body }, device) => saveKeys(device, "wecom", body)),
  endpoint("PUT", "/api/v1/channel/dingtalk", typedKeys, ({ body }, device) => saveKeys(device, "dingtalk", body)),
  endpoint("GET", "/api/v1/channel/chat-created", noBody, ({ query }, device) => {
    const made = messengersOf(device).channels.find(
      ({ created_via_chat: isOfChat, kind, agent_id }) =>
        isOfChat && kind === query.get("kind") && agent_id === query.get("agent_id"),
    );
    return made ? ok(made) : notThere;
  }),
  endpoint(
    "POST",
    "/api/v1/channel/chat-created",
    record({ agent_id: filledText(200), kind: filledText(64), expected_channel_id: count }),
    ({ body }, device) =>
      about(
        device,
        String(body.expected_channel_id),
      )((channel, messengers) => ok(messengers.change(channel, { created_via_chat: true }))),
  ),
  endpoint("POST", `${CHANNEL}/chat-delete`, record({ expected_revision: optional(count) }), ({ params }, device) =>
    about(
      device,
      params.id,
    )((channel, messengers) => {
      messengers.remove(channel);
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
