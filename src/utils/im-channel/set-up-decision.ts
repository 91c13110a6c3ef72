import { t } from "#src/i18n/imChannel.ts";
import { channelSetupGate, type SetupGate } from "./gate.ts";
import { platformStateMatches } from "./groups.ts";
import { deviceKindOf, isFeishuFamily, type PlatformConfig } from "./platforms.ts";
import { platformDisplayName } from "./presentation.ts";
import type { ChannelAgent, ConnectedChannel, IMChannelLists } from "./states.ts";

/** What a press on "Add" leads to. It always leads somewhere. */
export type SetupDecision =
  /** The agent is reached there already. */
  | { kind: "open"; row: ConnectedChannel }
  /** Feishu and Lark share the one place that an agent has for them. */
  | { kind: "other-domain"; row: ConnectedChannel }
  | { kind: "refused"; reason: string }
  /** Something has to be accepted first. */
  | { kind: "confirm" }
  | { kind: "begin"; agent: ChannelAgent };

/** Why no new channel can be made on a messenger. Undefined when one can. */
export function setupRefusal(platform: PlatformConfig, gate: SetupGate): string | undefined {
  const name = { platform: platformDisplayName(platform) };
  if (gate === "allowed") return undefined;
  if (gate === "region-blocked" || gate === "explicit-region-blocked") return t("imChannel:gate.regionBlocked", name);
  return t(gate === "region-unknown" ? "imChannel:gate.regionUnknown" : "imChannel:gate.notOnDevice", name);
}

export function decideSetup(lists: IMChannelLists, platform: PlatformConfig, isAccepted: boolean): SetupDecision {
  const { owner, connected, available, context } = lists;
  const refused = (reason: string): SetupDecision => ({ kind: "refused", reason });
  const own = connected.filter(
    (row) => row.agentId === owner?.id && deviceKindOf(row.platform) === deviceKindOf(platform),
  );
  const standing = own.find((row) => platformStateMatches(row, platform)) ?? own[0];
  if (standing) {
    const isOther = isFeishuFamily(platform.id) && !platformStateMatches(standing, platform);
    return { kind: isOther ? "other-domain" : "open", row: standing };
  }
  if (!owner) return refused(t("imChannel:list.noAgent"));
  const offered = available.find((one) => one.platform.id === platform.id);
  const refusal = setupRefusal(
    platform,
    offered ? channelSetupGate(platform, offered.item, context) : "backend-missing",
  );
  if (refusal !== undefined) return refused(refusal);
  return platform.preConfirm && !isAccepted ? { kind: "confirm" } : { kind: "begin", agent: owner };
}
