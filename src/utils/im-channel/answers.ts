import { count, isRecord } from "#shared/readers.ts";
import { t } from "#src/i18n/imChannel.ts";
import { redactConnectorSecretText } from "../connectors/redact-secrets.ts";
import type { ChannelTest, IMChannel } from "./channel.ts";

/** What came of disconnecting a channel, as far as the device's answer tells. */
export type DisconnectResult =
  | { kind: "disconnected" }
  /** The messenger still has something of it, which only a person can take away. */
  | { kind: "cleanup-required"; correlationId: string }
  /** Only the list of channels can tell. */
  | { kind: "verify-by-list"; cleanupRequired?: true }
  | { kind: "retry-required" };

export function parseDisconnectResult(value: unknown): DisconnectResult {
  const outcome = isRecord(value) ? value["outcome"] : undefined;
  if (!isRecord(value) || outcome === undefined || outcome === null) return { kind: "verify-by-list" };
  if (outcome === "disconnected") return { kind: "disconnected" };
  if (outcome !== "disconnected_provider_cleanup_required") return { kind: "retry-required" };
  const id = value["correlation_id"];
  const correlationId = typeof id === "string" ? id.trim() : "";
  return correlationId
    ? { kind: "cleanup-required", correlationId }
    : { kind: "verify-by-list", cleanupRequired: true };
}

const UNAVAILABLE_TIERS: readonly unknown[] = ["unavailable", "unsupported", "not_checked", "provider_unreachable"];

export type TestVerdict = "passed" | "unverified" | "failed";

/** Only what the messenger itself has confirmed counts as working. */
export function channelHealthVerdict({ ok, health_tier: tier }: ChannelTest): TestVerdict {
  if (ok === false) return "failed";
  return tier === "provider_validated" ? "passed" : "unverified";
}

export function describeChannelHealth(test: ChannelTest): string {
  const { health_tier: tier, health_checked: checked, health_duration_ms: ms } = test;
  if (tier === "provider_validated") {
    return t("imChannel:health.providerValidated", {
      checked: redactConnectorSecretText(checked?.trim()) || t("imChannel:health.providerDefault"),
      duration: ms !== undefined && ms >= 0 ? t("imChannel:health.duration", { ms: Math.round(ms) }) : "",
    }).trim();
  }
  if (tier === "local_credential_only") return t("imChannel:health.localCredentialOnly");
  return t(UNAVAILABLE_TIERS.includes(tier) ? "imChannel:health.unavailable" : "imChannel:health.unknown");
}

/**
 * Names the configuration that a device should connect again: only a Feishu channel holds a line that can break. Others
 * are tested as they are.
 */
export function feishuReconnectRevision(channel: IMChannel | undefined): number | undefined {
  const isBroken =
    channel?.kind === "feishu" &&
    channel.enabled &&
    channel.mode === "websocket" &&
    (channel.status === "offline" || channel.status === "error");
  return isBroken ? count(channel.config_generation) : undefined;
}

const RECONNECTS: Readonly<Record<string, "manage.reconnectRequested" | "manage.reconnectInProgress">> = {
  requested: "manage.reconnectRequested",
  in_progress: "manage.reconnectInProgress",
};

/** That it was asked for is no proof that the channel is back. */
export function feishuReconnectFeedback({ reconnect_result: result = "" }: ChannelTest): {
  kind: TestVerdict;
  message: string;
} {
  if (result === "already_online") return { kind: "passed", message: t("imChannel:manage.reconnectOnline") };
  const key = Object.hasOwn(RECONNECTS, result) ? RECONNECTS[result] : undefined;
  return { kind: "unverified", message: t(`imChannel:${key ?? "manage.reconnectUnconfirmed"}`) };
}

const DATA_ACCESS_STATES: Readonly<Record<string, string>> = {
  on: "active",
  binding: "pending",
  preparing: "pending",
  pending: "pending",
  pending_result: "pending",
  expired: "expired",
  error: "error",
  paused: "error",
};

/** Whether an agent may read what its owner has at Feishu, over the channel or otherwise. */
export function feishuDataAccessUnifiedState(channel: IMChannel | undefined): string {
  if (channel?.unified_state) return channel.unified_state;
  const status = channel?.data_access_status ?? "";
  return (Object.hasOwn(DATA_ACCESS_STATES, status) && DATA_ACCESS_STATES[status]) || "not_connected";
}
