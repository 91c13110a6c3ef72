import { t } from "#src/i18n/imChannel.ts";
import { inOneText } from "../sentences.ts";
import { feishuDataAccessUnifiedState, feishuReconnectRevision } from "./answers.ts";
import { isHostedChannel } from "./channel.ts";
import { presentDataAccessError } from "./data-access.ts";
import { canReauthorize, failureInBrief, verdictHappened, verdictTodo } from "./failure-classes.ts";
import {
  type FeishuDomain,
  feishuStoredDomainMatches,
  getPlatformConfigOrUnknown,
  isKnownPlatformKind,
  pairingOf,
  type PlatformConfig,
} from "./platforms.ts";
import type { ConnectedChannel } from "./states.ts";

/** How one ability of a channel is, and the one step that helps. */
export type CapabilityStatus = {
  kind: "messaging" | "dataAccess";
  state: "active" | "offline" | "pending" | "waiting" | "switchedOff" | "notSetUp" | "failed";
  severity: "ok" | "attention" | "info";
  /** A sentence of ours. */
  reason?: string;
  /** The same in a few words, for lists. */
  brief?: string;
  action: "none" | "reauthorize" | "enableDataAccess";
};

export const platformDisplayName = ({ id }: PlatformConfig): string =>
  isKnownPlatformKind(id) ? t(`imChannel:platform.name.${getPlatformConfigOrUnknown(id).id as "feishu"}`) : id;

/** Feishu and Lark have separate applications, so a user of the one must not read the other's name. */
export const imServiceDisplayName = (platform: PlatformConfig, domain?: FeishuDomain): string =>
  platform.id === "lark" || (platform.id === "feishu" && domain === "lark")
    ? t("imChannel:platform.name.lark")
    : platformDisplayName(platform);

export const imServiceDisplayNameForChannel = ({ platform, channel }: ConnectedChannel): string =>
  imServiceDisplayName(platform, channel && feishuStoredDomainMatches(channel, "lark") ? "lark" : "feishu");

/** The bot works, and doesn't know yet to whom it belongs. */
const waitsForOwner = ({ platform, channel }: ConnectedChannel): boolean =>
  pairingOf(platform, channel) !== "none" &&
  channel !== undefined &&
  !channel.paired_owner &&
  channel.owner_pairing_required !== false;

export function messagingStatus(state: ConnectedChannel): CapabilityStatus {
  const { platform, channel, status } = state;
  const isHosted = isHostedChannel(channel);
  const kind = "messaging";
  if (!state.agent) {
    const reason = t("imChannel:capability.agentGone");
    return {
      kind,
      state: "offline",
      severity: "attention",
      reason,
      brief: t("imChannel:capability.agentGoneBrief"),
      action: "none",
    };
  }
  if (state.isAlert) {
    const failure = channel?.last_error_class;
    const renewable = canReauthorize(failure);
    const reconnects = feishuReconnectRevision(channel) !== undefined;
    return {
      kind,
      state: "offline",
      severity: "attention",
      action: !isHosted && renewable ? "reauthorize" : "none",
      reason: messagingReason(state) || t(`imChannel:capability.${reconnects ? "broken" : "silent"}`),
      ...(failure && { brief: failureInBrief(failure) }),
    };
  }
  if (!isKnownPlatformKind(platform.id)) return { kind, state: "pending", severity: "info", action: "none" };
  if (channel?.enabled === false) return { kind, state: "switchedOff", severity: "info", action: "none" };
  // Its set-up leads through other pages, takes long, and outlives every dialog.
  if (platform.pairing === "own-wizard" && waitsForOwner(state)) {
    const reason = t("imChannel:capability.unfinished");
    return { kind, state: "notSetUp", severity: "attention", reason, action: "reauthorize" };
  }
  if (status === "connecting") return { kind, state: "pending", severity: "info", action: "none" };
  if (waitsForOwner(state)) {
    const isByMessage = platform.pairing === "first-message";
    return {
      kind,
      state: "waiting",
      severity: "info",
      reason: t(`imChannel:capability.${isByMessage ? "waitsForMessage" : "waitsForCode"}`, {
        platform: imServiceDisplayNameForChannel(state),
      }),
      action: isByMessage || isHosted ? "none" : "reauthorize",
    };
  }
  if (status === "online" || !channel) return { kind, state: "active", severity: "ok", action: "none" };
  return {
    kind,
    state: "notSetUp",
    severity: "attention",
    ...(isHosted && { reason: t("imChannel:capability.hostedUseReplace") }),
    action: isHosted ? "none" : "reauthorize",
  };
}

/** From the kind of the failure alone: a device's own message can hold paths, addresses and worse. */
function messagingReason({ channel }: ConnectedChannel): string {
  const failure = channel?.last_error_class;
  const isReplaced = isHostedChannel(channel) && canReauthorize(failure);
  return inOneText(
    verdictHappened(failure),
    verdictTodo(channel?.last_error_retry),
    isReplaced && t("imChannel:capability.hostedUseReplace"),
  );
}

const PENDING: readonly unknown[] = ["pending", "binding", "preparing", "pending_result"];
const FAILED: readonly unknown[] = ["error", "revoked", "external_blocked"];

/** Whether the agent may also read what its owner has there. Undefined where there is nothing to read. */
export function dataAccessStatus(row: ConnectedChannel): CapabilityStatus | undefined {
  const { channel, agent } = row;
  if (channel?.kind !== "feishu" && channel?.kind !== "wecom") return undefined;
  const state = feishuDataAccessUnifiedState(channel);
  if (state === "active") return { kind: "dataAccess", action: "none", state: "active", severity: "ok" };
  const status = { kind: "dataAccess", action: agent ? "enableDataAccess" : "none" } as const;
  // Who has stopped it knows that it isn't on.
  const isStopped = channel.data_access_status === "paused";
  if ((FAILED.includes(state) && !isStopped) || state === "expired") {
    const { message, retry, referenceId } = presentDataAccessError(imServiceDisplayNameForChannel(row), {
      errorCode: channel.data_access_error_code ?? (state === "expired" ? "login_timeout" : undefined),
      errorClass: channel.data_access_error_class,
      errorRetry: channel.data_access_error_retry,
    });
    const id = channel.data_access_error_reference_id?.trim() ?? referenceId;
    const reason = inOneText(message, id && t("imChannel:dataAccess.reference", { id }));
    const action = retry === "hidden" ? "none" : status.action;
    return { ...status, action, state: "failed", severity: "attention", reason };
  }
  if (PENDING.includes(state)) return { ...status, state: "pending", severity: "info" };
  return { ...status, state: "notSetUp", severity: "info" };
}

export const channelCapabilities = (state: ConnectedChannel): CapabilityStatus[] =>
  [messagingStatus(state), dataAccessStatus(state)].filter((status) => status !== undefined);

export const capabilityStateLabel = ({ kind, state }: CapabilityStatus): string =>
  t(`imChannel:capability.${kind}.${state as "active"}`);

const STEPS: Partial<Record<CapabilityStatus["state"], "pair" | "goOn">> = { waiting: "pair", notSetUp: "goOn" };
/** What the button says that leads to the step that helps. */
export const renewStepLabel = ({ state }: CapabilityStatus): string =>
  t(`imChannel:capability.step.${STEPS[state] ?? "reauthorize"}`);

/** Who answers at a messenger. Where agents can't be listed just now, they have no names. */
export const answeringAgentName = ({ agent }: { agent?: { name: string } | undefined }): string =>
  agent ? agent.name || t("imChannel:list.unnamedAgent") : t("imChannel:list.missingAgent");

/** One line about a channel: whose it is, and what its owner should know. */
export function bindingPresentation(state: ConnectedChannel) {
  const statuses = channelCapabilities(state);
  const worst = statuses.find(({ severity }) => severity === "attention");
  const shown = worst ?? messagingStatus(state);
  const name = answeringAgentName(state);
  return { name, status: shown, statusLabel: shown.brief ?? capabilityStateLabel(shown), attention: Boolean(worst) };
}
