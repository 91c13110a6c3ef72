import {
  finite,
  filledText,
  isRecord,
  list,
  mapped,
  openRecord,
  optional,
  or,
  text,
  type ReadBy,
} from "#shared/readers.ts";
import { imChannel } from "./channel.ts";

const POLL_SECONDS = 3;
const positive = mapped(finite, (value) => (value > 0 ? value : undefined));

/** A set-up that the device has begun. */
export const onboardingStart = openRecord({
  session_id: mapped(filledText(512), (id) => id.trim()),
  /** What a phone scans, or a browser opens. */
  qr_url: optional(text(65_536)),
  /** WeCom's own page of the same set-up. */
  auth_url: optional(text(65_536)),
  /** The device's short way to the long address. */
  qr_url_short: optional(text(4096)),
  /** Seconds between two questions. */
  interval: or(positive, POLL_SECONDS),
  expires_in: optional(mapped(finite, (value) => (value >= 0 ? value : undefined))),
  /** Seconds since 1970, by the device's clock. */
  expires_at: optional(finite),
});
export type ChannelOnboardingStart = ReadBy<typeof onboardingStart>;

const maybe = optional(text(4096));
export const onboardingPoll = openRecord({
  /** "pending", "success", "denied", "expired", "error" or a newer word. */
  status: or(text(64), ""),
  status_reason_key: maybe,
  domain: maybe,
  /** What is wrong with a key, in the device's words for it. */
  error_code: maybe,
  /** Discord's page that lets the bot into a server. */
  oauth_url: maybe,
  bot_name: maybe,
  /** Rights that the bot lacks at the messenger. */
  missing_scopes: optional(list(text(128))),
  request_id: maybe,
  channel: optional(imChannel),
});
export type ChannelOnboardingPoll = ReadBy<typeof onboardingPoll>;

/** What became of a set-up that was called off. Only WeChat tells. */
export type ChannelCancelOutcome =
  | { outcome: "cancelled" | "unknown" }
  /** The scan had gone through already. */
  | { outcome: "configured"; channel_id: number };

export function parseChannelCancelOutcome(kind: string, answer: unknown): ChannelCancelOutcome | undefined {
  if (kind !== "wechat" || !isRecord(answer)) return undefined;
  const { outcome, channel_id: id } = answer;
  if (outcome === "cancelled" || outcome === "unknown") return { outcome };
  const isChannel = outcome === "configured" && Number.isSafeInteger(id) && (id as number) > 0;
  return isChannel ? { outcome, channel_id: id as number } : undefined;
}
