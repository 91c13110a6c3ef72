import { factsOf } from "#shared/regions.ts";
import { t } from "#src/i18n/schedule.ts";
import {
  deliverTokenChannelKind,
  jobDeliverTargets,
  jobSupportsDeliverTargets,
} from "#src/utils/schedule/deliver-targets.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { withCommas } from "#src/utils/with-commas.ts";

/** What messengers are called. A text from outside chooses none but these. */
const CHANNEL_LABEL: ReadonlyMap<string, () => string> = new Map([
  // Devices have one word for both. Abroad it is called as on all other pages there.
  ["feishu", () => t(factsOf(getRegion()).market === "CN" ? "schedule:messengers.feishu" : "schedule:messengers.lark")],
  ["lark", () => t("schedule:messengers.lark")],
  ["wecom", () => t("schedule:messengers.wecom")],
  ["dingtalk", () => t("schedule:messengers.dingtalk")],
  ["wechat", () => t("schedule:messengers.wechat")],
  ["weixin", () => t("schedule:messengers.wechat")],
  ["slack", () => "Slack"],
  ["telegram", () => "Telegram"],
  ["discord", () => "Discord"],
  ["whatsapp_cloud", () => "WhatsApp"],
  ["whatsapp", () => "WhatsApp"],
]);

export const deliveryKindLabel = (kind: string): string =>
  kind === "conversation" ? t("schedule:delivery.conversation") : (CHANNEL_LABEL.get(kind)?.() ?? kind);

/** Where a result goes, as a target's token says. Older forms stand as they are. */
export function deliveryTargetLabel(token: string): string {
  if (token === "origin") return t("schedule:delivery.conversation");
  const kind = deliverTokenChannelKind(token);
  return kind ? deliveryKindLabel(kind) : token;
}

/** The same within a sentence. */
const deliveryTargetName = (token: string): string =>
  token === "origin" ? t("schedule:delivery.inConversation") : deliveryTargetLabel(token);
export const deliveryTargetNames = (...tokens: string[]): string => withCommas(tokens.map(deliveryTargetName), "names");

/** All places to which a task reports. */
export const toldText = (job: OrvellJob): string =>
  jobSupportsDeliverTargets(job)
    ? withCommas(jobDeliverTargets(job).map(deliveryTargetLabel), "names") || t("schedule:delivery.nowhere")
    : jobChannel(job).label;

/** The messenger of a conversation, which its id names: "morvane:USER:AGENT:channel-KIND-…". */
const originChannelKind = (chatId: string): string | undefined => {
  const kind = /^morvane:[^:]+:[^:]+:channel-([a-z_]+)/.exec(chatId)?.[1];
  return kind && CHANNEL_LABEL.has(kind) ? kind : undefined;
};

export type ChannelView = {
  /** A messenger whose logo may be shown. */
  kind: string | null;
  icon: "new" | "target" | "origin";
  /** The result stays inside the application. */
  appLocal: boolean;
  label: string;
};

/** The one place to which a task of an older device reports. All of it is outside text, and only text. */
export function jobChannel({ deliver: given, origin }: Pick<OrvellJob, "deliver" | "origin">): ChannelView {
  const deliver = given?.trim() ?? "";
  const { chat_id: chatId = "", chat_name: chatName = "" } = origin ?? {};
  if (deliver === "new_session")
    return { kind: null, icon: "new", appLocal: true, label: t("schedule:channel.newSession") };
  if (deliver && deliver !== "local" && deliver !== "origin") {
    const at = deliver.indexOf(":");
    const platform = (at > 0 ? deliver.slice(0, at) : deliver).toLowerCase();
    const label = CHANNEL_LABEL.get(platform)?.();
    const chat = at > 0 ? deliver.slice(at + 1) : "";
    const text = label ? label + (chat && `·${chat}`) : deliver;
    return { kind: label ? platform : null, icon: "target", appLocal: false, label: text };
  }
  const kind = originChannelKind(chatId);
  const platform = kind && CHANNEL_LABEL.get(kind)?.();
  if (kind && platform) {
    const name = chatName.trim();
    const label = name ? `${platform}·${name}` : t("schedule:channel.namedChat", { name: platform });
    return { kind, icon: "origin", appLocal: false, label };
  }
  return { kind: null, icon: "origin", appLocal: true, label: chatName || t("schedule:channel.currentChat") };
}
