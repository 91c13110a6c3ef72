import { t } from "#src/i18n/imChannel.ts";
import { channelSetupGate } from "./gate.ts";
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

export function decideSetup(lists: IMChannelLists, platform: PlatformConfig, isAccepted: boolean): SetupDecision {
  const { owner, connected, available, context } = lists;
  const refused = (reason: string): SetupDecision => ({ kind: "refused", reason });
  const name = platformDisplayName(platform);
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
  if (!offered) return refused(t("imChannel:gate.notOnDevice", { platform: name }));
  const gate = channelSetupGate(platform, offered.item, context);
  if (gate === "region-blocked" || gate === "explicit-region-blocked")
    return refused(t("imChannel:gate.regionBlocked", { platform: name }));
  if (gate === "region-unknown") return refused(t("imChannel:gate.regionUnknown", { platform: name }));
  if (gate !== "allowed") return refused(t("imChannel:gate.notOnDevice", { platform: name }));
  return platform.preConfirm && !isAccepted ? { kind: "confirm" } : { kind: "begin", agent: owner };
}
