const SECTIONS: Record<string, string> = { "/workspace/im": "im", "/workspace/connectors": "connectors" };

/** What earlier ways into these settings have left in the address. */
const LEFT_BEHIND = new Set([
  "imConnect",
  "imAgent",
  "connectorSource",
  "connectorProvider",
  "connectorConnection",
  "connectorReturnTo",
  "connectorSetup",
  "hardwareDiscovery",
  "hardwareSetupAgentId",
  "hardwareSetupSessionId",
  "hardwareRequestedTypes",
  "hardwareNetworkCIDR",
  "protocolRequestedAdapters",
]);

type Search = Record<string, unknown>;

/**
 * A link of a reply to the user's connections opens their settings over the current page, so that drafts and
 * selection survive. Other addresses give nothing.
 */
export function integrationSettingsSearch(
  pathname: string,
  search: URLSearchParams,
): ((current: Search) => Search) | undefined {
  const settings = SECTIONS[pathname];
  if (!settings) return undefined;
  const [imConnect, imAgent] = settings === "im" ? [search.get("connect"), search.get("agent")] : [];
  return (current) => ({
    ...Object.fromEntries(Object.entries(current).filter(([key]) => !LEFT_BEHIND.has(key))),
    settings,
    ...(imConnect && { imConnect }),
    ...(imAgent && { imAgent }),
  });
}
