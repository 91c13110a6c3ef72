import { plainTyped } from "#src/utils/plain-typed.ts";
import type { IMChannel } from "../channel.ts";
import { pairingOf, type PlatformConfig } from "../platforms.ts";

/** One thing that the user takes from a messenger's console and types in. */
export type KeyField = {
  /** As the device calls it. */
  name: "bot_id" | "secret" | "client_id" | "client_secret" | "card_template_id" | "bot_token" | "app_token";
  /** Key of its words. */
  label: string;
  isSecret?: true;
  isOptional?: true;
  /** What every one of them looks like. */
  shape?: RegExp;
  placeholder?: string;
};

/** How a bot of the user's own is connected with typed keys. */
export type PlatformKeys = {
  fields: readonly KeyField[];
  /** "saved": the device takes them at once. "checked": it asks the messenger first, and tells when it knows. */
  way: "saved" | "checked";
  /** Where the keys are made. */
  console: string;
  /** What there is to do at the messenger, in this order; keys of its words. */
  guide: readonly string[];
};

const botToken = { name: "bot_token", label: "botToken", isSecret: true } as const;

const PLATFORM_KEYS: Readonly<Record<string, PlatformKeys>> = {
  wecom: {
    way: "saved",
    console: "https://work.weixin.qq.com/wework_admin/frame",
    guide: ["open", "create", "copy"],
    fields: [
      { name: "bot_id", label: "botId" },
      { name: "secret", label: "secret", isSecret: true },
    ],
  },
  dingtalk: {
    way: "saved",
    console: "https://open-dev.dingtalk.com/",
    guide: ["create", "bot", "publish", "copy"],
    fields: [
      { name: "client_id", label: "clientId" },
      { name: "client_secret", label: "clientSecret", isSecret: true },
      { name: "card_template_id", label: "cardTemplate", isOptional: true },
    ],
  },
  slack: {
    way: "checked",
    console: "https://api.slack.com/apps",
    guide: ["create", "install", "appToken"],
    fields: [
      { ...botToken, shape: /^xoxb-[\w-]{8,}$/, placeholder: "xoxb-…" },
      { name: "app_token", label: "appToken", isSecret: true, shape: /^xapp-[\w-]{8,}$/, placeholder: "xapp-…" },
    ],
  },
  telegram: {
    way: "checked",
    console: "https://t.me/BotFather",
    guide: ["create", "name", "copy"],
    fields: [{ ...botToken, shape: /^\d{5,}:[\w-]{8,}$/, placeholder: "123456789:AA…" }],
  },
  discord: {
    way: "checked",
    console: "https://discord.com/developers/applications",
    guide: ["create", "intent", "copy"],
    fields: [{ ...botToken, shape: /^[\w-]{8}[\w.-]*$/ }],
  },
};

export const keysOf = (platformId: string): PlatformKeys | undefined =>
  Object.hasOwn(PLATFORM_KEYS, platformId) ? PLATFORM_KEYS[platformId] : undefined;

export type KeyFlowStep = "credential" | "authorize" | "test" | "pair" | "complete";
/** The steps of a messenger, as far as one can see them coming. */
export const keyStepsOf = (platform: PlatformConfig, channel: IMChannel | undefined): readonly KeyFlowStep[] => [
  "credential",
  ...(platform.id === "discord" ? (["authorize"] as const) : []),
  "test",
  ...(pairingOf(platform, channel) === "code" ? (["pair"] as const) : []),
  "complete",
];

export type TypedKeys = Partial<Record<KeyField["name"], string>>;

/** A key as it is meant. Nobody knows which signs may stand in one without a known shape. */
export const typedKey = (value: string, shape: RegExp | undefined): string =>
  shape ? plainTyped(value) : value.trim();

/** Why a field can't be right yet; undefined when it may be. */
export function fieldProblem({ isOptional, shape }: KeyField, value: string): "missing" | "shape" | undefined {
  const typed = typedKey(value, shape);
  if (!typed) return isOptional ? undefined : "missing";
  return shape && !shape.test(typed) ? "shape" : undefined;
}

/** The bot works. Only the code is missing with which it gets to know its owner. */
export const needsOwnerCode = (platform: PlatformConfig, channel: IMChannel): boolean =>
  pairingOf(platform, channel) === "code" &&
  !channel.paired_owner &&
  channel.owner_pairing_required !== false &&
  !["error", "offline"].includes(channel.status);

/** Codes are read off a phone and typed in somehow. */
export const normalizePairingCode = (typed: string): string =>
  plainTyped(typed)
    .replaceAll(/[^a-z\d]/gi, "")
    .toUpperCase();
