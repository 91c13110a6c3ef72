/** How the device works with one messenger. */
export type Kind = {
  name: string;
  /** Who can say that a key works. */
  health: "provider_validated" | "local_credential_only";
  /** Not offered to devices in China. */
  isAbroad?: true;
  /** Its bots take whoever writes first for their owner. */
  knowsByMessage?: true;
};

const KINDS: Record<string, Kind> = {
  feishu: { name: "Feishu", health: "provider_validated" },
  wecom: { name: "WeCom", health: "provider_validated", knowsByMessage: true },
  dingtalk: { name: "DingTalk", health: "local_credential_only", knowsByMessage: true },
  wechat: { name: "WeChat", health: "local_credential_only" },
  slack: { name: "Slack", health: "provider_validated", isAbroad: true },
  telegram: { name: "Telegram", health: "provider_validated", isAbroad: true },
  discord: { name: "Discord", health: "provider_validated", isAbroad: true },
  whatsapp_cloud: { name: "WhatsApp", health: "provider_validated", isAbroad: true },
};

export const kinds = Object.entries(KINDS);
/** One that this device learned about after its makers wrote this. */
export const kindOf = (kind: string): Kind => KINDS[kind] ?? { name: kind, health: "local_credential_only" };

/** What messengers say about keys that end in this way. */
const REFUSED: Record<string, string> = {
  "-revoked": "invalid_token",
  "-limited": "rate_limited",
  "-scope": "permission_missing",
  "-away": "network_unreachable",
};
export const refusedKey = (key: string): string | undefined =>
  Object.entries(REFUSED).find(([ending]) => key.endsWith(ending))?.[1];

/** Where a messenger has words of its own for the same. */
const OWN_WORDS: Record<string, string> = {
  "slack bot invalid_token": "bot_token_invalid",
  "slack bot permission_missing": "slack_bot_scope_missing",
  "slack bot network_unreachable": "network_error",
  "slack app invalid_token": "app_token_invalid",
  "slack app permission_missing": "app_token_missing_scope",
  "slack app network_unreachable": "network_error",
  "discord bot permission_missing": "discord_access_forbidden",
};
/** What the device tells of a key that the messenger has refused. */
export function refusalOf(kind: string, key: string, of: "bot" | "app" = "bot"): string | undefined {
  const refused = refusedKey(key);
  return refused && (OWN_WORDS[`${kind} ${of} ${refused}`] ?? `${kind}_${refused}`);
}
