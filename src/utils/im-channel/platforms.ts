import { channelKindsMatch } from "./kinds.ts";
import type { RegionFacts } from "#shared/regions.ts";

/** What the application knows of one messenger. What a device can do with it, the device says itself. */
export type PlatformConfig = {
  id: string;
  /** As the device calls it, where that differs. */
  apiKind?: string;
  /** Its file among the pictures. */
  icon: string;
  /** Key of the words for how long it takes to set up. */
  setupDuration: string;
  authMode: "scan" | "text-chat" | "portal-oauth";
  /** Logical steps of the set-up by hand; 6 puts two of them before the key. */
  wizardTotalSteps: number;
  supported: boolean;
  /** May be set up wherever the device is. */
  crossRegionSetupAllowed: boolean;
  /** Where it is offered; everywhere when absent. */
  regions?: readonly ChannelRegion[];
  /** Older devices that don't mention it can't do it. */
  requiresExplicitServerSupport?: true;
  /** What the user has to accept first. */
  preConfirm?: "whatsapp-risk" | "wechat-terms";
  /** What to know before one begins. */
  tag?: "admin" | "terms" | "botToken";
  /** How the agent learns who its owner is. */
  pairing: "none" | "code" | "first-message" | "own-wizard";
  /** One scan sets it up. */
  scan?: true;
  tutorialUrl: string;
  /** Its place in the lists, by the region of the account; the lowest comes first. */
  rank: Readonly<Record<RegionFacts["market"], number>>;
};
export type ChannelRegion = "cn" | "intl" | "unknown";

const usual = {
  setupDuration: "minutes",
  authMode: "text-chat",
  wizardTotalSteps: 5,
  supported: true,
  crossRegionSetupAllowed: true,
  tutorialUrl: "#",
} as const;

export const LARK_PLATFORM_CONFIG: PlatformConfig = {
  ...usual,
  id: "lark",
  apiKind: "feishu",
  icon: "feishu",
  setupDuration: "scan",
  authMode: "scan",
  pairing: "none",
  scan: true,
  tutorialUrl: "https://open.larksuite.com/document",
  rank: { CN: 5, Global: 0 },
};

/** All that can be set up, in this order. */
export const PLATFORM_CONFIGS: readonly PlatformConfig[] = [
  {
    ...usual,
    id: "feishu",
    icon: "feishu",
    setupDuration: "scan",
    authMode: "scan",
    pairing: "none",
    scan: true,
    tutorialUrl: "https://open.feishu.cn/document",
    rank: { CN: 0, Global: 5 },
  },
  LARK_PLATFORM_CONFIG,
  {
    ...usual,
    id: "wecom",
    icon: "wechat-work",
    setupDuration: "scan",
    authMode: "scan",
    pairing: "code",
    tag: "admin",
    scan: true,
    rank: { CN: 1, Global: 6 },
  },
  {
    ...usual,
    id: "dingtalk",
    icon: "dingtalk",
    setupDuration: "scan",
    authMode: "scan",
    pairing: "first-message",
    scan: true,
    rank: { CN: 2, Global: 7 },
  },
  {
    ...usual,
    id: "wechat",
    icon: "wechat",
    setupDuration: "scan",
    authMode: "scan",
    pairing: "none",
    tag: "terms",
    preConfirm: "wechat-terms",
    scan: true,
    rank: { CN: 3, Global: 8 },
  },
  {
    ...usual,
    id: "slack",
    icon: "slack",
    setupDuration: "browser",
    authMode: "portal-oauth",
    pairing: "code",
    crossRegionSetupAllowed: false,
    tutorialUrl: "https://api.slack.com/apps",
    rank: { CN: 6, Global: 1 },
  },
  {
    ...usual,
    id: "telegram",
    icon: "telegram",
    setupDuration: "browser",
    pairing: "none",
    crossRegionSetupAllowed: false,
    tutorialUrl: "https://core.telegram.org/bots/features#botfather",
    rank: { CN: 7, Global: 2 },
  },
  {
    ...usual,
    id: "discord",
    icon: "discord",
    setupDuration: "browser",
    authMode: "portal-oauth",
    pairing: "code",
    tag: "botToken",
    crossRegionSetupAllowed: false,
    tutorialUrl: "https://discord.com/developers/docs/quick-start/getting-started",
    rank: { CN: 8, Global: 3 },
  },
  {
    ...usual,
    id: "whatsapp_cloud",
    icon: "whatsapp",
    setupDuration: "console",
    pairing: "own-wizard",
    crossRegionSetupAllowed: false,
    requiresExplicitServerSupport: true,
    preConfirm: "whatsapp-risk",
    tutorialUrl: "https://developers.facebook.com/docs/whatsapp/cloud-api/get-started",
    rank: { CN: 9, Global: 4 },
  },
];

const known = (kind: string): PlatformConfig | undefined =>
  PLATFORM_CONFIGS.find(({ id }) => channelKindsMatch(id, kind));
export const isKnownPlatformKind = (kind: string): boolean => known(kind) !== undefined;

/** A messenger that a newer device knows and this application doesn't is shown, too. */
export const getPlatformConfigOrUnknown = (kind: string): PlatformConfig =>
  known(kind) ?? {
    id: kind,
    icon: "feishu",
    setupDuration: "",
    authMode: "scan",
    wizardTotalSteps: 5,
    supported: false,
    crossRegionSetupAllowed: false,
    pairing: "none",
    tutorialUrl: "#",
    rank: { CN: Infinity, Global: Infinity },
  };

/** What device calls name it by. */
export const deviceKindOf = ({ apiKind, id }: PlatformConfig): string => apiKind ?? id;

export type FeishuDomain = "feishu" | "lark";
/** Undefined for what names neither. */
export function normalizeFeishuDomain(value: unknown): FeishuDomain | undefined {
  const word = typeof value === "string" ? value.trim().toLowerCase() : "";
  return word === "feishu" || word === "lark" ? word : undefined;
}

/** One device binding serves either of the two; records without a domain are older than the second one. */
export function feishuStoredDomainMatches(channel: { domain?: string } | undefined, expected: FeishuDomain): boolean {
  const raw = channel?.domain;
  return normalizeFeishuDomain(raw) === expected || (expected === "feishu" && !raw?.trim());
}

/** How the agent learns who its owner is. Feishu's channels from before there was Lark learn it from a code. */
export const pairingOf = (
  { pairing }: PlatformConfig,
  channel: { kind: string; domain?: string } | undefined,
): PlatformConfig["pairing"] => (channel?.kind === "feishu" && !channel.domain?.trim() ? "code" : pairing);

/** The cloud can speak there for an agent, so that nobody needs keys. */
export const isHostedPlatform = ({ id }: PlatformConfig): boolean => ["telegram", "slack", "discord"].includes(id);
export const isFeishuFamily = (platformId: string): boolean => platformId === "feishu" || platformId === "lark";
export const isPlatformAvailableInRegion = ({ regions }: PlatformConfig, region: ChannelRegion): boolean =>
  !regions || regions.includes(region);
