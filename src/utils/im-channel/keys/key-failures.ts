import { isRecord } from "#shared/readers.ts";

/** What messengers say about keys, by the sentence that helps. Parts of these words mean different things, so each counts whole. */
const KEY_FAILURES = {
  invalid: [
    "telegram_invalid_token",
    "discord_invalid_token",
    "bot_token_invalid",
    "bot_token_missing",
    "app_token_invalid",
    "app_token_missing",
  ],
  wrongKind: ["app_token_wrong_type"],
  scopes: ["slack_bot_scope_missing"],
  appScope: ["app_token_missing_scope"],
  narrow: [
    "telegram_permission_missing",
    "telegram_chat_membership_required",
    "slack_permission_missing",
    "discord_access_forbidden",
  ],
  intent: ["discord_intent_not_enabled"],
  mismatch: ["slack_token_pair_mismatch", "slack_token_pair_unverified"],
  groups: ["telegram_group_join_disabled"],
  reserved: ["telegram_reserved_bot"],
  blocked: ["telegram_user_blocked"],
  target: [
    "telegram_chat_not_found",
    "telegram_chat_not_started",
    "slack_not_in_channel",
    "slack_channel_not_found",
    "slack_channel_archived",
    "discord_target_not_found",
  ],
  elsewhere: ["telegram_poll_conflict"],
  limited: ["telegram_rate_limited", "slack_rate_limited", "discord_rate_limited"],
  timeout: ["telegram_network_timeout", "slack_network_timeout", "discord_network_timeout"],
  unreachable: [
    "telegram_network_unreachable",
    "telegram_connection_failed",
    "network_error",
    "slack_service_unavailable",
    "discord_network_unreachable",
  ],
  start: ["slack_driver_start_failed"],
} as const;
export type KeyFailure = keyof typeof KEY_FAILURES | "unknown";

export function keyFailureOf(code: unknown): KeyFailure {
  const word = typeof code === "string" ? code.trim().toLowerCase() : "";
  const found = Object.entries(KEY_FAILURES).find(([, words]) => (words as readonly string[]).includes(word));
  return (found?.[0] as KeyFailure | undefined) ?? "unknown";
}

/** The messenger's own word in a device's refusal, wherever that puts it. */
export function messengerCodeOf(error: unknown): string | undefined {
  if (!isRecord(error)) return undefined;
  const data = isRecord(error["data"]) ? error["data"] : {};
  return [error["errorCode"], error["code"], error["error"], data["code"], data["error"], data["reason"]].find(
    (word): word is string => typeof word === "string" && word.trim() !== "",
  );
}
