import { REGIONS } from "./cloud-protocol.ts";
import type { Region } from "./cloud-protocol.ts";
import { filledText, optional, type ReadBy, record, text } from "./readers.ts";
import { DEMO_ACCOUNTS_SETTING, readDemoAccounts, type DemoAccounts } from "./demo-accounts.ts";
import { trimEnd } from "./trim-end.ts";

/** The services of one region's cloud, each as a base address without a closing slash. */
export type CloudAddresses = {
  gateway: string;
  api: string;
  ai: string;
  connectivity: string;
  /** Where plans and credits are bought, in the browser. Pages in a plain browser read it elsewhere. */
  portal?: string;
};

/** What a page in a plain browser reads of the billing portals. */
export const PORTALS_MARK = "billing-portals";

type Settings = Readonly<Record<string, string | undefined>>;

/** The same cloud under the page's own origin, for pages in a plain browser. The signature leaves the prefix out. */
export const CLOUD_PROXY_PREFIXES: Record<Region, string> = { CN: "/__morvane_cn", Global: "/__morvane_us" };

/** "1" while a simulated home plays cloud and devices, all of them on loopback addresses. */
export const SIMULATED_HOME_SETTING = "MORVANE_SIMULATED_HOME";

/** Where the tunnel library signs in, and what relays for it, each as "host:port". */
export const TUNNEL_SERVER_SETTING = "MORVANE_TUNNEL_SERVER";
export const TUNNEL_RELAY_SETTING = "MORVANE_TUNNEL_RELAY";

/** Where reports of failures go. Without it there are none. */
export const CRASH_ENDPOINT_SETTING = "MORVANE_CRASH_ENDPOINT";

/** The name of a region, in an edition whose users can't choose. */
const PINNED_REGION_SETTING = "MORVANE_PINNED_REGION";

export const SOCIAL_SETTINGS = {
  googleClientId: "MORVANE_GOOGLE_CLIENT_ID",
  googleAuthorizePage: "MORVANE_GOOGLE_AUTHORIZE_PAGE",
  wechatAppId: "MORVANE_WECHAT_APP_ID",
  wechatCallback: "MORVANE_WECHAT_CALLBACK",
  wechatAuthorizePage: "MORVANE_WECHAT_AUTHORIZE_PAGE",
} as const;

/** Where map tiles come from, with "{s}", "{z}", "{x}" and "{y}" for their place. */
export const TILE_SETTINGS = { gaode: "MORVANE_TILES_GAODE", google: "MORVANE_TILES_GOOGLE" } as const;
export type TileSourceName = keyof typeof TILE_SETTINGS;
/** What a page in a plain browser reads of them. */
export const TILES_MARK = "map-tiles";

/** Hosts of the cloud that lead on to the makers' own Slack application, with commas between them. */
export const HOSTED_STARTS_SETTING = "MORVANE_HOSTED_STARTS";
/** What a page in a plain browser reads of them. */
export const HOSTED_STARTS_MARK = "hosted-starts";

/** Below this name every device has its public address. */
export const TUNNEL_DOMAIN_SETTING = "MORVANE_TUNNEL_DOMAIN";
/** What a page in a plain browser reads of it. */
export const TUNNEL_DOMAIN_MARK = "tunnel-domain";

const clientIds = { google: SOCIAL_SETTINGS.googleClientId, wechat: SOCIAL_SETTINGS.wechatAppId };

const setting = (service: "GATEWAY" | "API" | "AI" | "IOT" | "PORTAL", region: Region) =>
  `MORVANE_CLOUD_${service}_${region.toUpperCase()}`;

/** Undefined when no cloud is set for the region. A service without an address of its own is at the gateway's. */
export function cloudAddresses(settings: Settings, region: Region): CloudAddresses | undefined {
  const read = (service: Parameters<typeof setting>[0]) => baseAddress(settings[setting(service, region)]);
  const gateway = read("GATEWAY");
  if (!gateway) return undefined;
  return {
    gateway,
    api: read("API") ?? gateway,
    ai: read("AI") ?? gateway,
    connectivity: read("IOT") ?? gateway,
    portal: read("PORTAL") ?? gateway,
  };
}

/** Names of the gateways that are set to something else than an address. */
export const misnamedGateways = (settings: Settings): string[] =>
  REGIONS.filter((region) => !cloudAddresses(settings, region))
    .map((region) => setting("GATEWAY", region))
    .filter((name) => settings[name]?.trim());

/** Where events of users without a device go: the gateway, the key that signs them and the one that locks them. */
export const TRACKING_SETTINGS = {
  gateway: "MORVANE_TRACKING_GATEWAY",
  key: "MORVANE_TRACKING_KEY",
  publicKey: "MORVANE_TRACKING_PUBLIC_KEY",
  appId: "MORVANE_TRACKING_APP_ID",
  platform: "MORVANE_TRACKING_PLATFORM",
} as const;
/** What a page in a plain browser reads of them. */
export const TRACKING_MARK = "tracking-gateway";
export const readTracking = record({
  gateway: filledText(2048),
  key: filledText(64),
  publicKey: filledText(4096),
  appId: optional(text(200)),
  platform: optional(text(64)),
});
export type TrackingGateway = ReadBy<typeof readTracking>;

/** What pages know of the settings. A region without a cloud is absent. */
export type PageClouds = Partial<Record<Region, CloudAddresses>> & {
  /** The application serves this region only. */
  pinnedRegion?: Region;
  /** Outside providers that know this application. */
  providers?: readonly ("google" | "wechat")[];
  /** Of a simulated home. */
  demoAccounts?: DemoAccounts;
  /** In place of the usual services. */
  tiles?: Partial<Record<TileSourceName, string>>;
  tunnelDomain?: string;
  hostedStarts?: string;
  /** Absent where nothing is sent there. */
  tracking?: TrackingGateway;
};

export function cloudsForPages(settings: Settings): PageClouds {
  const pinned = REGIONS.find((region) => region === settings[PINNED_REGION_SETTING]?.trim());
  const clouds = REGIONS.map((region) => [region, cloudAddresses(settings, region)] as const);
  const providers = (["google", "wechat"] as const).filter((name) => settings[clientIds[name]]);
  const isSimulated = settings[SIMULATED_HOME_SETTING] === "1";
  const demoAccounts = isSimulated ? readDemoAccounts(settings[DEMO_ACCOUNTS_SETTING] ?? "") : undefined;
  const tiles = Object.entries(TILE_SETTINGS).flatMap(([name, key]) => {
    const template = settings[key]?.trim();
    return template ? [[name, template]] : [];
  });
  const tunnelDomain = settings[TUNNEL_DOMAIN_SETTING]?.trim().toLowerCase();
  const tracking = readTracking(
    Object.fromEntries(Object.entries(TRACKING_SETTINGS).map(([name, key]) => [name, settings[key]?.trim()])),
  );
  return {
    ...(tunnelDomain && { tunnelDomain }),
    ...(settings[HOSTED_STARTS_SETTING] && { hostedStarts: settings[HOSTED_STARTS_SETTING] }),
    ...Object.fromEntries(clouds.filter(([, addresses]) => addresses)),
    ...(pinned && { pinnedRegion: pinned }),
    ...(providers.length && { providers }),
    ...(demoAccounts && { demoAccounts }),
    ...(tracking && { tracking }),
    ...(tiles.length && { tiles: Object.fromEntries(tiles) }),
  };
}

/** The settings that lead to these gateways. */
export const gatewaySettings = (gateways: Record<Region, string>): Record<string, string> =>
  Object.fromEntries(REGIONS.map((region) => [setting("GATEWAY", region), gateways[region]]));

function baseAddress(value = ""): string | undefined {
  if (!URL.canParse(value.trim())) return undefined;
  const url = new URL(value.trim());
  if (!/^https?:$/.test(url.protocol) || url.username || url.search || url.hash) return undefined;
  return trimEnd(url.href, "/");
}
