import {
  count,
  finite,
  flag,
  isRecord,
  list,
  openRecord,
  optional,
  or,
  text,
  within,
  type ReadBy,
} from "#shared/readers.ts";

const word = or(text(256), "");
const no = or(flag, false);
const maybe = optional(text(4096));

/**
 * How an agent is reached on a messenger, as its device tells. Only the id is asked for: a row that were dropped for a
 * missing name would look as if the channel had gone.
 */
export const imChannel = openRecord({
  id: within(1, Number.MAX_SAFE_INTEGER),
  kind: word,
  agent_id: or(text(512), ""),
  name: or(text(1024), ""),
  /** Older devices don't say. */
  enabled: optional(flag),
  /** "hosted" for one that the cloud holds, "websocket", "webhook". */
  mode: word,
  /** The application or bot as the messenger knows it. */
  app_id: or(text(1024), ""),
  /** Older devices don't say. */
  has_secret: optional(flag),
  /** "online", "offline", "error", "configured", "connecting" or "unsupported". */
  status: word,
  paired_owner: no,
  status_reason_key: maybe,
  /** Tells Lark from Feishu. */
  domain: maybe,
  /** False when the device has found its owner by itself. */
  owner_pairing_required: optional(flag),
  hosted_binding_id: maybe,
  hosted_binding_version: optional(count),
  setup_protocol: maybe,
  lifecycle_code: maybe,
  config_generation: optional(count),
  revision: optional(count),
  updated_at: optional(finite),
  last_error_class: maybe,
  last_error_retry: maybe,
  data_access_status: maybe,
  data_access_attempt_id: maybe,
  data_access_prepare_step: maybe,
  data_access_error_code: maybe,
  data_access_error_class: maybe,
  data_access_error_retry: maybe,
  data_access_error_reference_id: maybe,
  unified_state: maybe,
  card_template_id: maybe,
  bot_open_id: maybe,
  team_id: maybe,
});
export type IMChannel = ReadBy<typeof imChannel>;

/** What the device says about one messenger, and about the channel there when it has one. */
export const channelSummaryRow = openRecord({
  kind: word,
  name: maybe,
  configured: no,
  supported: no,
  backend_supported: optional(flag),
  write_allowed: optional(flag),
  /** "backend_missing", "region_blocked", "region_unknown" or a newer word. */
  write_reason: maybe,
  status: word,
  paired_owner: no,
  channel: optional(imChannel),
});
export type ChannelSummaryRow = ReadBy<typeof channelSummaryRow>;

export const channelSummary = openRecord({
  agent_id: optional(text(512)),
  /** Where the device is, as far as messengers care. */
  region: maybe,
  /** Words for what the device can do; absent when it doesn't say. */
  capabilities: optional(list(text(128))),
  channels: or(list(channelSummaryRow), []),
});
export type ChannelSummary = ReadBy<typeof channelSummary>;

/** What is said in a channel, and what happened there. */
export const conversationEvent = openRecord({
  id: or(text(512), ""),
  kind: word,
  direction: word,
  payload: or(text(262_144), ""),
  turn_id: maybe,
});
export type ChannelConversationEvent = ReadBy<typeof conversationEvent>;

/** What a device has found out about a channel. */
export const channelTest = openRecord({
  ok: optional(flag),
  /** Who has confirmed it: "provider_validated", "local_credential_only", or a word for nobody. */
  health_tier: optional(text(128)),
  /** What the messenger was asked for. */
  health_checked: optional(text(128)),
  health_duration_ms: optional(finite),
  reconnect_result: optional(text(128)),
});
export type ChannelTest = ReadBy<typeof channelTest>;

/** The cloud holds it: it is tested and disconnected there, and has no key on the device. */
export const isHostedChannel = (channel: Pick<IMChannel, "mode"> | undefined): boolean => channel?.mode === "hosted";

/** Telegram through the maker's own bot, not one of the user's. */
export const isOfficialTelegramChannel = (channel: IMChannel | undefined): boolean =>
  channel?.kind === "telegram" && isHostedChannel(channel) && channel.setup_protocol === "official_v1";

/** What an operation that began with one state of a channel sends along, so that it changes no other. */
export const channelConfigBaseline = ({ revision }: IMChannel): number | undefined => revision;

/** Devices give ids as numbers, too. */
export const withTextIds = (value: unknown): unknown =>
  isRecord(value) && typeof value["id"] === "number" ? { ...value, id: String(value["id"]) } : value;
