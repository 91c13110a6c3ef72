import type { Channel, ChannelEvent } from "./store.ts";

type Seed = Partial<Channel> & Pick<Channel, "kind" | "agent_id" | "name">;

/** On which messengers the agents answered before anybody looked. */
const STUDY: Seed[] = [
  { kind: "feishu", domain: "lark", agent_id: "main", name: "Tolv at home", app_id: "cli_a1", unified_state: "active" },
  {
    kind: "telegram",
    agent_id: "main",
    name: "Tolv",
    mode: "hosted",
    has_secret: false,
    setup_protocol: "official_v1",
    hosted_binding_id: "bind-telegram-1",
    hosted_binding_version: 1,
    lifecycle_code: "active",
  },
  { kind: "slack", agent_id: "keeper", name: "keeper-bot", app_id: "A0KEEPER", team_id: "T0HOME", status: "error" },
  {
    kind: "dingtalk",
    agent_id: "main",
    name: "Tolv",
    app_id: "dingtolv1",
    paired_owner: false,
    owner_pairing_required: true,
    status_reason_key: "channel.state.awaiting_owner_pairing",
  },
  { kind: "feishu", domain: "feishu", agent_id: "scout", name: "侦察", app_id: "cli_b2", status: "offline" },
  { kind: "wecom", agent_id: "keeper", name: "Keeper", app_id: "wwbot3", data_access_status: "on" },
  { kind: "telegram", agent_id: "gardener", name: "garden_bot", app_id: "77001", status: "offline" },
];
/** An older device has them for its main agent only. */
const CABIN: Seed[] = [
  { kind: "wecom", agent_id: "main", name: "Cabin", app_id: "wwbot9" },
  { kind: "telegram", agent_id: "main", name: "cabin_bot", app_id: "77009" },
];

/** In China they are others. */
const CHINESE: Seed[] = [
  { kind: "wecom", agent_id: "main", name: "家里的 Tolv", app_id: "wwbot1", data_access_status: "on" },
  { kind: "feishu", domain: "feishu", agent_id: "main", name: "Tolv", app_id: "cli_c1", unified_state: "active" },
  { kind: "dingtalk", agent_id: "keeper", name: "管家", app_id: "dingkeeper1", status: "offline" },
];

/** How a channel is that works. */
export const working = {
  enabled: true,
  mode: "websocket",
  app_id: "",
  has_secret: true,
  status: "online",
  paired_owner: true,
  config_generation: 1,
  revision: 1,
} as const;

export const seededChannels = (now: number, isOld: boolean, language: "en" | "zh"): Channel[] =>
  (isOld ? CABIN : language === "zh" ? CHINESE : STUDY).map((seed, at) => ({
    id: at + 1,
    ...working,
    updated_at: now - 86_400,
    ...seed,
  }));

const HOSTILE = `Look at this ![a picture](http://127.0.0.1:9/pixel.png) <img src="http://127.0.0.1:9/pixel.png" onerror="window.hostile = 1"> <script>window.hostile = 1</script> [open me](javascript:window.hostile=1)`;

const TALK: Omit<ChannelEvent, "id" | "created_at">[] = [
  { kind: "pairing", direction: "out", payload: "Hello Robin. From now on I answer you here." },
  { kind: "message", direction: "in", payload: "When does the train to the lake leave tomorrow?" },
  { kind: "placeholder", direction: "out", payload: "…", turn_id: "t1" },
  { kind: "partial", direction: "out", payload: "There are", turn_id: "t1" },
  { kind: "partial", direction: "out", payload: "There are two trains", turn_id: "t1" },
  {
    kind: "final",
    direction: "out",
    payload: "There are two trains that fit:\n\n- **9:12**, change in Velen\n- **10:40**, direct",
    turn_id: "t1",
  },
  { kind: "message", direction: "in", payload: "And back on Sunday evening?" },
  { kind: "partial", direction: "out", payload: "Let me look", turn_id: "t2" },
  { kind: "error", direction: "out", payload: "The timetable didn't answer.", turn_id: "t2" },
  { kind: "message", direction: "in", payload: HOSTILE },
  { kind: "drop", direction: "out", payload: "dropped" },
];

/** What was said there, the oldest first. */
export const seededEvents = ({ id, domain, updated_at }: Channel): ChannelEvent[] =>
  domain === "lark"
    ? TALK.map((event, at) => ({ id: id * 100_000 + at + 1, created_at: updated_at + at * 60, ...event }))
    : [];
