import type { IMChannel } from "../channel.ts";
import type { ChannelOnboardingPoll } from "../onboarding.ts";
import { channelKindsMatch } from "../kinds.ts";
import { kindOfService, type ScanFirstService, WECHAT_BOT_HOST } from "./services.ts";

/**
 * How far a scan has come. Success needs proof; where proof is missing it goes on finishing. A failure that the device
 * names is never hidden by a status that looks well.
 */
export type ScanFirstState = "scan" | "finishing" | "success" | "actionable-error";

const wordOf = (value: unknown): string => (typeof value === "string" ? value.trim().toLowerCase() : "");

/** Reasons for waiting, and no failures, for the messenger that they stand with. */
const VERIFYING = "channel.state.connection_verifying";
const OWNER_PENDING = "channel.state.awaiting_owner_pairing";
const WAITING: Readonly<Record<ScanFirstService, readonly string[]>> = {
  feishu: [],
  lark: [],
  dingtalk: [OWNER_PENDING],
  wechat: [VERIFYING],
  wecom: [OWNER_PENDING],
};
const FAILURES = /^channel\.(?:status|onboarding|state)\./;

function isWeChatDomain(domain: string): boolean {
  if (domain === "wechat" || domain === "weixin") return true;
  const url = URL.parse(domain);
  const isBare = url?.protocol === "https:" && !(url.username || url.password || url.port || url.search || url.hash);
  const host = url?.hostname ?? "";
  return isBare && url.pathname === "/" && (host === WECHAT_BOT_HOST || host.endsWith(`.${WECHAT_BOT_HOST}`));
}

/** Undefined where nothing is said about the domain. Only Feishu and Lark have to say it. */
function domainAgrees(service: ScanFirstService, ...domains: unknown[]): boolean | undefined {
  const said = domains.map(wordOf).filter(Boolean);
  if (!said.length) return service === "feishu" || service === "lark" ? undefined : true;
  return said.every((domain) => (service === "wechat" ? isWeChatDomain(domain) : domain === service));
}

/** Whether a row is the channel of this messenger that the agent has. Whether it works is another question. */
export function isScanFirstChannelIdentityCandidate(
  { id, agent_id, kind, domain }: IMChannel,
  service: ScanFirstService,
  agentId: string,
  channelId?: number,
): boolean {
  const isKind = channelKindsMatch(kind, kindOfService(service)) && agent_id === agentId;
  const agrees = domainAgrees(service, domain) ?? service === "feishu";
  return isKind && agrees && (channelId === undefined || id === channelId);
}

const hasExplicitChannelError = (service: ScanFirstService, channel: IMChannel): boolean => {
  const reason = wordOf(channel.status_reason_key);
  const isWaiting = WAITING[service].includes(reason);
  return (
    (FAILURES.test(reason) && !isWaiting) ||
    !!wordOf(channel.last_error_class) ||
    !!wordOf(channel["last_error_message"])
  );
};

/** The device has stored the channel, and opens its line by itself. */
const isFeishuBackgroundOpen = (service: ScanFirstService, channel: IMChannel): boolean =>
  (service === "feishu" || service === "lark") &&
  channel.domain === service &&
  channel.enabled === true &&
  channel.status === "offline" &&
  channel.status_reason_key === VERIFYING &&
  !wordOf(channel.last_error_class) &&
  !wordOf(channel["last_error_message"]);

const BROKEN = { offline: "actionable-error", error: "actionable-error", unsupported: "actionable-error" } as const;
const OWNED = { ...BROKEN, online: "owner", configured: "owner", connecting: "owner" } as const;
const READY = { ...BROKEN, online: "success", configured: "success" } as const;
/** What each status means; with "owner" it is success once the device knows who the owner is. */
const STATUSES: Readonly<Record<ScanFirstService, Readonly<Record<string, ScanFirstState | "owner">>>> = {
  feishu: OWNED,
  lark: OWNED,
  wecom: READY,
  dingtalk: READY,
  wechat: { ...BROKEN, online: "owner", configured: "actionable-error", connecting: "actionable-error" },
};

export function stateFromChannel(service: ScanFirstService, channel: IMChannel): ScanFirstState {
  if (!channel.kind) return "finishing";
  if (!channelKindsMatch(channel.kind, kindOfService(service))) return "actionable-error";
  if (isFeishuBackgroundOpen(service, channel)) return "finishing";
  if (hasExplicitChannelError(service, channel)) return "actionable-error";
  if (!channel.enabled) return "finishing";
  if (service === "dingtalk" && channel.has_secret === undefined) return "finishing";
  if (service === "dingtalk" && !(channel.app_id.trim() && channel.has_secret)) return "actionable-error";
  const isVerified = service === "wechat" && wordOf(channel.status_reason_key) === VERIFYING;
  if (isVerified && channel.status !== "online") return "finishing";
  const meaning = STATUSES[service][channel.status] ?? "finishing";
  return meaning === "owner" ? (channel.paired_owner ? "success" : "finishing") : meaning;
}

type Known = {
  service: ScanFirstService;
  onboarding?: ChannelOnboardingPoll | undefined;
  /** As it stands in the device's list, which counts more than what the set-up tells about it. */
  channel?: IMChannel | undefined;
};

export function resolveScanFirstState({ service, onboarding, channel = onboarding?.channel }: Known): ScanFirstState {
  const status = wordOf(onboarding?.status);
  if (["denied", "expired", "error"].includes(status)) return "actionable-error";
  const agrees = domainAgrees(service, onboarding?.domain, channel?.domain);
  if (status === "pending") {
    if (agrees === false) return "actionable-error";
    return wordOf(onboarding?.status_reason_key) === "channel.onboarding.saving" ? "finishing" : "scan";
  }
  if (!channel) return onboarding ? "finishing" : "scan";
  if (agrees === false) return "actionable-error";
  const state = stateFromChannel(service, channel);
  if (state !== "success") return state;
  const isFeishu = service === "feishu" || service === "lark";
  // A row from before there were two services belongs to the first of them, whose owner still has to be found.
  if (isFeishu && !wordOf(channel.domain)) return service === "lark" && agrees ? "actionable-error" : "finishing";
  // A word that nobody here knows proves nothing.
  return !onboarding || status === "success" ? "success" : "finishing";
}
