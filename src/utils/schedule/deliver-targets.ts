import { channelKindsMatch } from "../im-channel/kinds.ts";

/**
 * Where the results of a task go: "origin" is the conversation in which it was made, "channel:KIND" a messenger of its
 * agent. Older devices know further forms, which pass as they are.
 */
const ORIGIN = "origin";
const CHANNEL = "channel:";
const MOST_TARGETS = 100;

export const DELIVER_CHANNEL_KINDS: readonly string[] = [
  "feishu",
  "lark",
  "wecom",
  "dingtalk",
  "wechat",
  "slack",
  "telegram",
  "discord",
  "whatsapp_cloud",
];
/** Some devices call WeChat by its Chinese name. */
const deliverKindOf = (kind: string): string | undefined =>
  DELIVER_CHANNEL_KINDS.find((known) => channelKindsMatch(known, kind));
export const channelDeliverToken = (kind: string): string => CHANNEL + kind;
export const deliverTokenChannelKind = (token: string): string | undefined =>
  token.startsWith(CHANNEL) ? token.slice(CHANNEL.length) || undefined : undefined;

/** Each target once, the conversation first. */
export function normalizeDeliverTargets(list: readonly unknown[]): string[] {
  const tokens = list
    .slice(0, MOST_TARGETS)
    .flatMap((token) => (typeof token === "string" && token.length <= 1024 ? [token.trim()] : []))
    .filter((token) => token !== "" && token !== "local");
  const others = [...new Set(tokens)].filter((token) => token !== ORIGIN);
  return tokens.includes(ORIGIN) ? [ORIGIN, ...others] : others;
}

/** Several targets stand in one text; "local" is nowhere. */
export const deliverStringFromTargets = (targets: readonly string[]): string =>
  normalizeDeliverTargets(targets).join(",") || "local";

export const sameDeliverTargets = (one: readonly string[], other: readonly string[]): boolean =>
  normalizeDeliverTargets(one).toSorted().join("\n") === normalizeDeliverTargets(other).toSorted().join("\n");

/** Devices without the list know one target alone. */
export const jobSupportsDeliverTargets = (job: { deliver_targets?: readonly string[] }): boolean =>
  job.deliver_targets !== undefined;
export const jobDeliverTargets = (job: { deliver_targets?: readonly string[] }): string[] =>
  normalizeDeliverTargets(job.deliver_targets ?? []);

export type DeliveryOption = { token: string; kind: string; available: boolean };
type Channel = Readonly<Record<string, unknown>>;

const channelCanDeliver = ({ enabled }: Channel) => enabled === true;

/** What a form offers. A saved target stays, though its messenger may be off. */
export function buildDeliveryOptions(channels: readonly Channel[], selected: readonly string[]): DeliveryOption[] {
  const kinds = new Map<string, { token: string; available: boolean }>();
  for (const channel of channels) {
    const given = typeof channel["kind"] === "string" ? channel["kind"] : "";
    const kind = deliverKindOf(given);
    if (!kind) continue;
    const available = kinds.get(kind)?.available === true || channelCanDeliver(channel);
    kinds.set(kind, { token: channelDeliverToken(given), available });
  }
  for (const token of normalizeDeliverTargets(selected)) {
    const given = deliverTokenChannelKind(token);
    const kind = given && (deliverKindOf(given) ?? given);
    if (kind) kinds.set(kind, { token, available: kinds.get(kind)?.available ?? false });
  }
  const place = (kind: string) => DELIVER_CHANNEL_KINDS.indexOf(kind) + 1 || DELIVER_CHANNEL_KINDS.length + 1;
  return [
    { token: ORIGIN, kind: "conversation", available: true },
    ...[...kinds]
      .toSorted(([one], [other]) => place(one) - place(other) || one.localeCompare(other))
      .map(([kind, { token, available }]) => ({ token, kind, available })),
  ];
}
