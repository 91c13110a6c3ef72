import { isRecord } from "./readers.ts";

const FIELDS = [
  "imConnect",
  "imAgent",
  "connectorSetup",
  "connectorSource",
  "connectorProvider",
  "connectorConnection",
  "hardwareDiscovery",
  "hardwareSetupAgentId",
  "hardwareSetupSessionId",
  "hardwareRequestedTypes",
  "hardwareNetworkCIDR",
  "protocolRequestedAdapters",
] as const;

/**
 * Every field that a target may have. In a page's address they are search parameters of the same names, which go when
 * another section opens or the settings close.
 */
export const CLEAR_INTEGRATION_SETTINGS_SEARCH: ReadonlySet<string> = new Set(["settings", ...FIELDS]);

/** Asks to open the settings of one kind of integration. It names places only: no route, credential or other state. */
export type IntegrationSettingsTarget = { settings: "connectors" | "im" } & {
  [Field in (typeof FIELDS)[number]]?: string;
};

/** Null for anything that isn't wholly in order. */
export function parseIntegrationSettingsTarget(value: unknown): IntegrationSettingsTarget | null {
  if (!isRecord(value)) return null;
  const { settings } = value;
  if (settings !== "connectors" && settings !== "im") return null;
  const target: IntegrationSettingsTarget = { settings };
  for (const name of FIELDS) {
    const field = value[name];
    if (field === undefined) continue;
    // oxlint-disable-next-line no-control-regex
    if (typeof field !== "string" || field.length > 512 || /[\u0000-\u001f\u007f]/.test(field)) return null;
    if (field.trim()) target[name] = field.trim();
  }
  return target;
}
