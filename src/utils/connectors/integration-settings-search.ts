import { CLEAR_INTEGRATION_SETTINGS_SEARCH } from "#shared/integration-settings.ts";
import { parseWorkspaceSearch } from "../settings/search.ts";

const SECTIONS: Record<string, string> = { "/workspace/im": "im", "/workspace/connectors": "connectors" };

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
    // Earlier ways into these settings have left their marks in the address.
    ...Object.fromEntries(Object.entries(current).filter(([key]) => !CLEAR_INTEGRATION_SETTINGS_SEARCH.has(key))),
    connectorReturnTo: undefined,
    ...parseWorkspaceSearch(Object.fromEntries(search)),
    settings,
    ...(imConnect && { imConnect }),
    ...(imAgent && { imAgent }),
  });
}
