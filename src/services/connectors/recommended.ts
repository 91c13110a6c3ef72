import { factsOf, type Region, type RegionFacts } from "#shared/regions.ts";
import { deriveConnectorProviderAccountState } from "./account-state.ts";
import { isDeviceLocal } from "./policies/chat-rows.ts";
import type { ConnectorProvider } from "./records.ts";

/** What most people connect first. A service can be known by several names; one of them is enough. */
export const RECOMMENDED: Readonly<Record<RegionFacts["market"], readonly (readonly string[])[]>> = {
  CN: [
    ["feishu", "lark"],
    ["dingtalk"],
    ["wecom", "wechat-work"],
    ["wps_365", "wps", "kdocs"],
    ["weread"],
    ["obsidian"],
  ],
  Global: [["gmail", "google-mail"], ["google-calendar"], ["outlook"], ["notion"], ["slack"], ["github"]],
};

export const compactConnectorKey = (name: string): string => name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

export const isConnectedService = (provider: ConnectorProvider): boolean =>
  deriveConnectorProviderAccountState(provider).connected;

/** Whether the cloud lets anybody connect an account now. */
export const canConnect = (provider: ConnectorProvider): boolean =>
  provider.unified_state !== "external_blocked" &&
  provider.authorization_disabled !== true &&
  provider.authorization_available !== false;

/** The region's usual services, in their order, of which an account is there or can be connected. */
export function selectOnboardingConnectors(
  providers: readonly ConnectorProvider[],
  region: Region,
): ConnectorProvider[] {
  const known = new Map(providers.map((provider) => [compactConnectorKey(provider.id), provider]));
  const found = RECOMMENDED[factsOf(region).market].flatMap(
    (names) => names.flatMap((name) => known.get(compactConnectorKey(name)) ?? [])[0] ?? [],
  );
  // Notes of this computer have a page of their own.
  return found.filter((one) => !isDeviceLocal(one) && (isConnectedService(one) || canConnect(one)));
}

/** Those of them that the user has connected, by name. */
export const connectedServices = (providers: readonly ConnectorProvider[], region: Region): string[] =>
  selectOnboardingConnectors(providers, region)
    .filter(isConnectedService)
    .map(({ name }) => name);
