import { count, filledText, flag, optional, type ReadBy, record, text } from "#shared/readers.ts";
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
  secret: optional(text(400)),
  client_id: optional(filledText(400)),
  client_secret: optional(text(400)),
  card_template_id: optional(filledText(400)),
  channel_id: optional(count),
  expected_absent: optional(flag),
  expected_revision: optional(count),
  /** Whom WeCom's bot may take for its owner. */
  default_user_id: optional(filledText(200)),
});

/** Keys that say so are refused; of the others nothing is told again. */
function saveKeys(device: Device, kind: string, typed: ReadBy<typeof typedKeys>): Reply {
  const messengers = messengersOf(device);
  const { agent_id, name = agent_id, bot_id, client_id, secret, client_secret, ...expected } = typed;
  const bound = messengers.channels.find((channel) => channel.kind === kind && channel.agent_id === agent_id);
  if (bound ? expected.expected_absent || expected.expected_revision !== bound.revision : !expected.expected_absent)
    return refusal(409, "the channel has changed", { code: 95009 });
  const key = (secret ?? client_secret ?? "").trim();
  const refused = refusedKey(key);
  if (refused) return refusal(400, refused, { code: 95005, type: "credential", reason: refused });
  const fresh = { app_id: bot_id ?? client_id ?? "", has_secret: true, paired_owner: false };
  if (!bound) return ok(messengers.add({ kind, agent_id, name, ...fresh }));
  // Without a new key the old one stays, and with it whatever is wrong with it.
  if (key) messengers.takeKey(bound.id, "valid");
  return ok(messengers.change(bound, fresh));
}

const DOCUMENTS = ["House rules", "", 7, "Plan for the summer", "Bills 2026"];

/** What Slack has to know of an app that speaks for an agent. */
function slackManifest(query: URLSearchParams) {
  const name = query.get("bot_name") ?? "Tolv";
  const manifest = {
    display_information: { name },
    features: { bot_user: { display_name: name, always_online: true }, app_home: { messages_tab_enabled: true } },
    oauth_config: { scopes: { bot: ["app_mentions:read", "chat:write", "im:history", "im:read", "im:write"] } },
    settings: { event_subscriptions: { bot_events: ["app_mention", "message.im"] }, socket_mode_enabled: true },
  };
  const manifest_json_text = JSON.stringify(manifest);
  const filledIn = new URLSearchParams({ new_app: "1", manifest_json: manifest_json_text });
  return {
    manifest,
    manifest_json_text,
    ...(query.get("with_create_url") === "1" && { create_url: `https://api.slack.com/apps?${filledIn.toString()}` }),
  };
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
  endpoint(
    "POST",
    `${CHANNEL}/chat-delete`,
    record({
      kind: filledText(64),
      expected_revision: count,
      expected_app_id: optional(filledText(400)),
      expected_hosted_binding_id: optional(filledText(400)),
      expected_hosted_binding_version: optional(count),
    }),
    ({ params, body }, device) =>
      about(
        device,
        params.id,
      )((channel, messengers) => {
        const isHosted = channel.mode === "hosted";
        const isSame =
          channel.kind === body.kind &&
          channel.config_generation === body.expected_revision &&
          (isHosted
            ? channel["hosted_binding_id"] === body.expected_hosted_binding_id &&
              (channel["hosted_binding_version"] ?? 0) === body.expected_hosted_binding_version
            : channel.app_id === body.expected_app_id);
        if (!isSame) return refusal(409, "another channel is there by now", { code: 95036 });
        messengers.remove(channel);
        return ok();
      }),
  ),
  endpoint("GET", "/api/v1/channel/slack/manifest-template", noBody, ({ query }) => ok(slackManifest(query))),
  endpoint("GET", `${CHANNEL}/feishu/doc-titles`, noBody, ({ params }, device) =>
    about(device, params.id)((channel) => ok({ titles: channel["unified_state"] === "active" ? DOCUMENTS : null })),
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
