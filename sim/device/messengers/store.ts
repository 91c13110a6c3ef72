import type { Reply } from "../../http/serve.ts";
import type { Device } from "../device.ts";
import { ok, refusal } from "../replies.ts";
import { kindOf } from "./kinds.ts";
import { seededChannels, seededEvents, working } from "./seeds.ts";
import { rememberedFor } from "../remembered.ts";

/** Stands in everything that the device itself says about a channel. Users must never get to see it. */
export const DEVICE_WORDS = "device-own-words";
const deviceSays = (text: string) => `${DEVICE_WORDS}: ${text} (/var/lib/tolv/channels.db, key sim-hidden-4711)`;

/** What a messenger makes of the key that the device has for it. */
export type Key = "valid" | "revoked" | "limited" | "scope" | "away";

export type Channel = {
  id: number;
  kind: string;
  agent_id: string;
  name: string;
  enabled: boolean;
  mode: "websocket" | "hosted" | "webhook";
  app_id: string;
  has_secret: boolean;
  status: "online" | "offline" | "error" | "configured" | "connecting";
  paired_owner: boolean;
  config_generation: number;
  revision: number;
  updated_at: number;
  [more: string]: unknown;
};

export type ChannelEvent = {
  id: number;
  kind: string;
  direction: "in" | "out";
  payload: string;
  turn_id?: string;
  created_at: number;
};

export type MessengerTraits = {
  /** It tells about one agent at a time, and lists no channels. */
  isOld: boolean;
  region: "cn" | "intl" | "";
};

/** So long a broken line takes to stand again. */
const RECONNECT_MS = 8000;

const FAILURES: Record<Exclude<Key, "valid">, { class: string; retry: "retry_now" | "action_then_retry" }> = {
  revoked: { class: "auth", retry: "action_then_retry" },
  limited: { class: "rate_limited", retry: "retry_now" },
  scope: { class: "permission", retry: "action_then_retry" },
  away: { class: "network", retry: "retry_now" },
};

/** The messengers on which the agents of a device answer. */
export class Messengers {
  readonly #device: Device;
  /** What the messengers make of the keys, and the last id. */
  readonly keys = new Map<number, Key>();
  last = 0;
  channels: Channel[];
  readonly events = new Map<number, ChannelEvent[]>();
  /** What the device answers when it lets go of a channel, where that isn't the usual. */
  readonly outcomes = new Map<number, Record<string, string>>();
  readonly traits: MessengerTraits;
  /** What each bot has answered to its owner's first message. */
  readonly codes = new Map<number, string>();

  constructor(device: Device) {
    this.#device = device;
    this.traits = { isOld: !device.clientAccess, region: device.language === "zh" ? "cn" : "intl" };
    this.channels = device.messengers
      ? seededChannels(device.world.now() / 1000, this.traits.isOld, device.language)
      : [];
    this.last = Math.max(0, ...this.channels.map(({ id }) => id));
    for (const channel of this.channels) {
      if (channel.status === "error") this.takeKey(channel.id, "revoked");
      this.events.set(channel.id, seededEvents(channel));
    }
  }

  find = (id: number): Channel | undefined => this.channels.find((channel) => channel.id === id);

  add(channel: Partial<Channel> & Pick<Channel, "kind" | "agent_id" | "name">): Channel {
    const made: Channel = {
      id: ++this.last,
      ...working,
      updated_at: this.#device.world.now() / 1000,
      ...channel,
    };
    this.channels.push(made);
    this.events.set(made.id, []);
    return made;
  }

  change(channel: Channel, next: Partial<Channel>): Channel {
    const now = this.#device.world.now() / 1000;
    return Object.assign(channel, next, { revision: channel.revision + 1, updated_at: now });
  }

  /** The messenger no longer takes the channel's key, or takes it again. */
  takeKey(id: number, key: Key): boolean {
    const channel = this.find(id);
    if (!channel) return false;
    this.keys.set(id, key);
    if (key === "valid") {
      // Whose set-up isn't finished goes on where it was.
      const isReady = channel.kind !== "whatsapp_cloud" || (channel["webhook_verified"] && channel.paired_owner);
      this.change(channel, { status: isReady ? "online" : "connecting" });
      for (const name of Object.keys(channel)) if (name.startsWith("last_error_")) delete channel[name];
      return true;
    }
    const { class: failure, retry } = FAILURES[key];
    this.change(channel, {
      status: "error",
      last_error_class: failure,
      last_error_retry: retry,
      last_error_message: deviceSays(`401 from ${channel.kind}`),
    });
    return true;
  }

  test(channel: Channel, reconnectRevision: number | undefined): Reply {
    const key = this.keys.get(channel.id) ?? "valid";
    const message = deviceSays("asked the messenger");
    if (key === "revoked" || key === "scope") {
      return ok({ ok: false, health_tier: "provider_validated", health_duration_ms: 180, message });
    }
    if (key !== "valid") {
      const { class: last_error_class, retry: last_error_retry } = FAILURES[key];
      const code = key === "limited" ? 95006 : 95004;
      return refusal(key === "limited" ? 429 : 502, message, { code, failure: { last_error_class, last_error_retry } });
    }
    const told = { ok: true, health_tier: kindOf(channel.kind).health, health_duration_ms: 180, message };
    if (reconnectRevision === undefined) return ok(told);
    return ok({ ...told, reconnect_result: this.#reconnect(channel, reconnectRevision) });
  }

  #reconnect(channel: Channel, revision: number): string {
    if (revision !== channel.config_generation) return "superseded";
    if (channel.status === "online") return "already_online";
    if (channel.status === "connecting") return "in_progress";
    this.change(channel, { status: "connecting" });
    const { world, scope } = this.#device;
    const stand = () => {
      if (this.find(channel.id) && channel.status === "connecting") this.change(channel, { status: "online" });
    };
    scope.add(world.at(world.now() + RECONNECT_MS, stand));
    return "requested";
  }

  say(channel: Channel, event: Omit<ChannelEvent, "id" | "created_at">): void {
    const events = this.events.get(channel.id) ?? [];
    const id = channel.id * 100_000 + events.length + 1;
    events.push({ id, created_at: this.#device.world.now() / 1000, ...event });
    this.events.set(channel.id, events);
  }

  /** The owner writes to the bot. False when the messenger doesn't know where to bring that. */
  hear(channel: Channel, payload: string): boolean {
    const isOfMeta = channel.kind === "whatsapp_cloud";
    if (isOfMeta && !channel["webhook_verified"]) return false;
    this.say(channel, { kind: "message", direction: "in", payload });
    if (channel.paired_owner || !(isOfMeta || kindOf(channel.kind).knowsByMessage)) return true;
    delete channel["status_reason_key"];
    this.change(channel, { paired_owner: true, ...(isOfMeta && { status: "online" }) });
    return true;
  }

  /** The bot waits for its owner, who gets a code by writing to it. */
  startPairing(channel: Channel): void {
    const code = Math.random().toString(36).slice(2, 10).toUpperCase().padEnd(8, "7");
    this.codes.set(channel.id, code);
    this.say(channel, { kind: "pairing", direction: "out", payload: code });
  }

  confirmPairing(channel: Channel, code: string): boolean {
    if (this.codes.get(channel.id) !== code) return false;
    this.codes.delete(channel.id);
    this.change(channel, { paired_owner: true });
    return true;
  }

  remove(channel: Channel): void {
    this.channels = this.channels.filter((one) => one !== channel);
    this.events.delete(channel.id);
  }
}

export const messengersOf = rememberedFor("messengers", (device) => new Messengers(device), {
  forgets: ["traits"],
  wake: ({ channels }) => {
    for (const channel of channels) {
      if (channel.status === "connecting") channel.status = "online";
      if (["preparing", "pending"].includes(String(channel["data_access_status"])))
        channel["data_access_status"] = "paused";
    }
  },
});
