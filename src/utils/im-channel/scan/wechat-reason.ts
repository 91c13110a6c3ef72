import { t } from "#src/i18n/imChannel.ts";
import type { IMChannel } from "../channel.ts";
import type { ChannelOnboardingPoll } from "../onboarding.ts";

/** WeChat tells little, so its channels are explained by a few reasons of ours. */
const SENTENCES = {
  verifying: "scan.finishingText",
  "driver-offline": "error.driverStart",
  credentials: "errors.class.auth",
  permission: "errors.class.permission",
  network: "errors.class.network",
  expired: "scan.expired",
  denied: "scan.denied",
  offline: "scan.offline",
  unknown: "scan.connectionFailed",
} as const;
export type WeChatStatusReason = keyof typeof SENTENCES;

const BY_CLASS: Readonly<Record<string, WeChatStatusReason>> = {
  auth: "credentials",
  permission: "permission",
  network: "network",
  target_unreachable: "network",
  scan_expired: "expired",
  cancelled_by_user: "denied",
  start: "driver-offline",
};
const BY_KEY: Readonly<Record<string, WeChatStatusReason>> = {
  "channel.state.connection_verifying": "verifying",
  "channel.state.driver_offline": "driver-offline",
  "channel.onboarding.expired": "expired",
  "channel.onboarding.denied": "denied",
};

type Told = {
  status: string;
  status_reason_key: string | undefined;
  last_error_class: string | undefined;
};

export function resolveScanFirstWechatStatusReason(told: Told | undefined): WeChatStatusReason {
  const failure = told?.last_error_class?.trim().toLowerCase() ?? "";
  if (Object.hasOwn(BY_CLASS, failure)) return BY_CLASS[failure] ?? "unknown";
  const key = told?.status_reason_key?.trim().toLowerCase() ?? "";
  const byStatus = key.startsWith("channel.status.") ? key.slice("channel.status.".length) : "";
  if (Object.hasOwn(BY_KEY, key)) return BY_KEY[key] ?? "unknown";
  if (Object.hasOwn(BY_CLASS, byStatus)) return BY_CLASS[byStatus] ?? "unknown";
  if (told?.status === "connecting" || told?.status === "configured") return "verifying";
  return told?.status === "offline" ? "offline" : "unknown";
}

/** What the list says of a channel counts more than what its set-up told. */
export function wechatStatusMessage(channel: IMChannel | undefined, poll: ChannelOnboardingPoll | undefined): string {
  const reason = resolveScanFirstWechatStatusReason({
    status: channel?.status ?? poll?.status ?? "",
    status_reason_key: channel?.status_reason_key ?? poll?.status_reason_key,
    last_error_class: channel?.last_error_class,
  });
  if (reason === "offline" && channel) return t("imChannel:scan.linkedOffline");
  return t(`imChannel:${SENTENCES[reason]}`);
}
