import { CLEAR_INTEGRATION_SETTINGS_SEARCH } from "#shared/integration-settings.ts";
import { flag, optional, type ReadBy, record, text } from "#shared/readers.ts";
import { safeConnectorReturnTo } from "./return-path.ts";
import { readSection, type RequestedSection, sectionOf, type SettingsExtra } from "./sections.ts";

// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f\u007f]/;
/** Components and requested kinds are named by catalogues of the device. */
const CATALOG_IDENTIFIER_RE = /^[a-z0-9][a-z0-9._:-]{0,127}$/i;

export function safeConnectorIdentifier(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const trimmed = value.trim();
  return trimmed && trimmed.length <= 512 && !CONTROL.test(trimmed) ? trimmed : undefined;
}

export const safeDeviceComponentId = (value: unknown): string | undefined =>
  typeof value === "string" && CATALOG_IDENTIFIER_RE.test(value) ? value : undefined;

/** The whole list or nothing: with a part of what was asked for, the wrong devices would be set up. */
function requestedList(value: unknown, longest: number): string[] {
  if (typeof value !== "string" || value.length > longest) return [];
  const items = [...new Set(value.split(",").map((item) => item.trim()))];
  return items.length <= 8 && items.every((item) => CATALOG_IDENTIFIER_RE.test(item)) ? items : [];
}
export const parseHardwareRequestedTypes = (value: unknown): string[] => requestedList(value, 512);
export const parseProtocolRequestedAdapters = (value: unknown): string[] => requestedList(value, 128);

const word = optional(text(512));
const identifier = optional(safeConnectorIdentifier);

/** What the address of a workspace page says about settings. What can't be used counts as never given. */
const workspaceSearch = record({
  settings: optional(readSection),
  deviceId: word,
  deviceSetup: word,
  storageCategory: word,
  componentId: optional(safeDeviceComponentId),
  channel: word,
  creditsView: word,
  planCode: word,
  billingCycle: word,
  imConnect: word,
  imAgent: word,
  connectorSource: identifier,
  connectorProvider: identifier,
  connectorConnection: identifier,
  connectorReturnTo: optional(safeConnectorReturnTo),
  cameraId: identifier,
  cameraEventId: identifier,
  cameraDeviceSn: identifier,
  notificationCenter: optional(flag),
  hardwareDiscovery: word,
  hardwareSetupAgentId: word,
  hardwareSetupSessionId: word,
  hardwareRequestedTypes: word,
  hardwareNetworkCIDR: word,
  protocolRequestedAdapters: word,
  connectorSetup: word,
});
export type WorkspaceSearch = ReadBy<typeof workspaceSearch>;
export const parseWorkspaceSearch = (search: object): WorkspaceSearch => workspaceSearch(search) ?? {};

export type Search = Record<string, unknown>;

/** The same page with a section of the settings over it. */
export function searchWithSettings(current: Search, requested: RequestedSection, extra: SettingsExtra = {}): Search {
  const settings = sectionOf(requested);
  const given = {
    ...extra,
    deviceId: settings === "memory" ? undefined : extra.deviceId,
    deviceSetup: requested === "connect-device" ? extra.deviceSetup : undefined,
    componentId: ["device-components", "shortcuts"].includes(requested)
      ? safeDeviceComponentId(extra.componentId)
      : undefined,
    imConnect: requested === "im" ? extra.imConnect : undefined,
    imAgent: requested === "im" ? extra.imAgent : undefined,
  };
  const next = { ...searchWithoutSettings(current), settings, ...given };
  return Object.fromEntries(Object.entries(next).filter(([, value]) => value !== undefined));
}

/** What belongs to the settings, and goes from the address when they close. */
export const TRANSIENT_SETTINGS_SEARCH_KEYS: ReadonlySet<string> = new Set([
  ...CLEAR_INTEGRATION_SETTINGS_SEARCH,
  "deviceId",
  "deviceSetup",
  "storageCategory",
  "componentId",
  "channel",
  "creditsView",
  "planCode",
  "billingCycle",
  "connectorReturnTo",
  "cameraId",
  "cameraEventId",
  "cameraDeviceSn",
]);

/** The settings without the page below them. */
export const searchOfSettings = (current: Search): Search =>
  Object.fromEntries(Object.entries(current).filter(([name]) => TRANSIENT_SETTINGS_SEARCH_KEYS.has(name)));

/** The same page by itself. */
export const searchWithoutSettings = (current: Search): Search =>
  Object.fromEntries(Object.entries(current).filter(([name]) => !TRANSIENT_SETTINGS_SEARCH_KEYS.has(name)));
