import { filledText, flag, list, mapped, optional, or, record, text } from "#shared/readers.ts";
import type { CustomConnection } from "./records.ts";
import { readCustomConnection } from "./records.ts";

export const CATALOGUE_AWAY = "custom_connector_device_catalog_unavailable";

const tools = mapped(
  (value) => readCustomConnection({ id: "-", kind: "custom_mcp", name: "-", tool_defs: value }),
  ({ tool_defs }) => tool_defs,
);
const entry = record({
  id: filledText(128),
  revision: or(text(128), ""),
  status: or(text(64), ""),
  ready: or(flag, false),
  tool_defs: optional(tools),
  code: optional(filledText(128)),
});
type Entry = NonNullable<ReturnType<typeof entry>>;
/** The MCP servers that a device knows, and what each of them offers. */
export const readDeviceCatalogue = record({ connections: or(list(entry, 256), []) });
export type DeviceCatalogue = { connections: readonly Entry[] };

/** The cloud only has the configuration; whether a server works, the device says. */
export function projectCustomMCPCatalog(
  rows: readonly CustomConnection[],
  catalogue: DeviceCatalogue | undefined,
  fallbackCode = CATALOGUE_AWAY,
): CustomConnection[] {
  const entries = catalogue?.connections ?? [];
  return rows.map((row) => {
    if (row.kind !== "custom_mcp") return row;
    const configured = row.configuration_status ?? row.status;
    const own = entries.filter(({ id }) => id === row.id);
    const [found] = own;
    // Two entries with one id say nothing about either.
    const matches = own.length === 1 && !!row.sync_revision && found?.revision === row.sync_revision;
    const isActive = configured === "active";
    const isReady = isActive && matches && found?.ready && found.status === "active" && !!found.tool_defs;
    const { device_catalog_code: _code, last_error: known, ...rest } = row;
    const code = isReady ? undefined : (matches && found?.code) || fallbackCode;
    const lastError = isReady ? undefined : isActive ? code : known;
    return {
      ...rest,
      configuration_status: configured,
      device_catalog_ready: isReady,
      status: isReady ? "active" : isActive ? "error" : configured,
      tool_defs: isReady ? (found?.tool_defs ?? []) : [],
      ...(code && { device_catalog_code: code }),
      ...(lastError && { last_error: lastError }),
    };
  });
}

const saved = record({
  connection: readCustomConnection,
  revision: text(128),
  local_synced: or(flag, false),
  device_ready: or(flag, false),
  tool_defs: optional(tools),
});

/** What a device has just stored. */
export const projectCustomMCPSave = mapped(
  saved,
  ({ connection, revision, local_synced, device_ready, tool_defs = [] }) => {
    const row = { ...connection, sync_revision: revision };
    const { id, status } = connection;
    const own = { id, revision, status, ready: local_synced && device_ready, tool_defs };
    return projectCustomMCPCatalog([row], { connections: [own] })[0];
  },
);
