import { isOneOf, isRecord } from "#shared/readers.ts";
import { cut } from "#shared/cut.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

const MAX_CONNECTORS = 64;
const LONGEST_ID = 256;
const IDENTIFIER = /^[a-z0-9][a-z0-9._:-]{0,127}$/i;
// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;

/** Its message is a stable code, which nobody gets to see. */
export class HardwareConnectorCatalogError extends Error {
  override readonly name = "HardwareConnectorCatalogError";
  readonly code: string;
  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

const refuse = (what = ""): never => {
  throw new HardwareConnectorCatalogError(`HARDWARE_CONNECTOR_CATALOG_${what}`);
};

export type HardwareConnectorCapability = {
  capability_id: string;
  access_level: "read" | "write" | "destructive" | "control";
  action_id: string;
  risk_level: "low" | "medium" | "high";
  requires_approval: boolean;
};

export type HardwareConnectorAuthorization = {
  target_kind: string;
  target_id_mode: string;
  fixed_target_id?: string;
  access_level: string;
};

/** One kind of thing that can be given to agents. */
export type HardwareConnectorDefinition = {
  connector_key: string;
  sort_order: number;
  resource_kind: string;
  setup_kind: string;
  label_key: string;
  description_key: string;
  icon_key: string;
  enabled: boolean;
  review_state: "verified" | "disabled";
  contract_version: number;
  adapter_id: string;
  display_name: string;
  endpoint_scheme: string;
  default_port: number;
  transport_security: string;
  endpoint_path_required: boolean;
  private_network_only: boolean;
  auth_methods: unknown[];
  capabilities: HardwareConnectorCapability[];
  authorization: HardwareConnectorAuthorization;
};

export type HardwareConnectorCatalog = {
  schema_version: "1";
  generation: number;
  connectors: HardwareConnectorDefinition[];
};

type Row = Record<string, unknown>;
const words = (row: Row, field: string, most = 512): string => {
  const value = row[field];
  return typeof value === "string" ? cut(value.trim(), most) : "";
};
const number = (value: unknown): number => (typeof value === "number" && Number.isFinite(value) ? value : 0);

function identifier(row: Row, field: string): string {
  const value = row[field];
  return typeof value === "string" && IDENTIFIER.test(value) ? value : refuse(`INVALID_${field.toUpperCase()}`);
}

function one<const Word extends string>(row: Row, field: string, allowed: readonly Word[]): Word {
  const value = row[field];
  return isOneOf(allowed, value) ? value : refuse(`INVALID_${field.toUpperCase()}`);
}

const capabilityOf = (row: unknown): HardwareConnectorCapability => {
  if (!isRecord(row)) return refuse("INVALID_CAPABILITY");
  return {
    capability_id: identifier(row, "capability_id"),
    access_level: one(row, "access_level", ["read", "write", "destructive", "control"]),
    action_id: identifier(row, "action_id"),
    risk_level: one(row, "risk_level", ["low", "medium", "high"]),
    requires_approval: row["requires_approval"] === true,
  };
};

function definitionOf(row: unknown): HardwareConnectorDefinition {
  if (!isRecord(row)) return refuse("INVALID");
  const capabilities = row["capabilities"] ?? [];
  const allowed = isRecord(row["authorization"]) ? row["authorization"] : {};
  const fixed = words(allowed, "fixed_target_id", LONGEST_ID + 1);
  return {
    connector_key: identifier(row, "connector_key"),
    sort_order: number(row["sort_order"]),
    resource_kind: identifier(row, "resource_kind"),
    setup_kind: identifier(row, "setup_kind"),
    label_key: words(row, "label_key"),
    description_key: words(row, "description_key"),
    icon_key: words(row, "icon_key"),
    enabled: row["enabled"] === true,
    review_state: row["review_state"] === "verified" ? "verified" : "disabled",
    contract_version: number(row["contract_version"]),
    adapter_id: words(row, "adapter_id", 128),
    display_name: words(row, "display_name", 128),
    endpoint_scheme: words(row, "endpoint_scheme", 32),
    default_port: number(row["default_port"]),
    transport_security: words(row, "transport_security", 64),
    endpoint_path_required: row["endpoint_path_required"] === true,
    private_network_only: row["private_network_only"] === true,
    auth_methods: Array.isArray(row["auth_methods"]) ? row["auth_methods"] : [],
    capabilities: Array.isArray(capabilities) ? capabilities.map(capabilityOf) : refuse("INVALID"),
    authorization: {
      target_kind: words(allowed, "target_kind", 128),
      target_id_mode: words(allowed, "target_id_mode", 64),
      ...(fixed && { fixed_target_id: fixed }),
      access_level: words(allowed, "access_level", 32),
    },
  };
}

/** Reads the whole catalogue or nothing of it: a misread entry could give an agent something else than was meant. */
export function parseHardwareConnectorCatalog(value: unknown): HardwareConnectorCatalog {
  const payload = isRecord(value) && isRecord(value["data"]) ? value["data"] : value;
  if (!isRecord(payload) || payload["schema_version"] !== "1") return refuse("INVALID");
  const { connectors: rows, generation } = payload;
  if (!Array.isArray(rows) || rows.length > MAX_CONNECTORS) return refuse("INVALID");
  const connectors = rows.map(definitionOf);
  if (new Set(connectors.map(({ connector_key }) => connector_key)).size < connectors.length) refuse("DUPLICATE_KEY");
  if (!Number.isSafeInteger(generation) || (generation as number) < 1) refuse("INVALID_GENERATION");
  connectors.sort((a, b) => a.sort_order - b.sort_order || a.connector_key.localeCompare(b.connector_key));
  return { schema_version: "1", generation: generation as number, connectors };
}

export const listHardwareConnectorCatalog = async (
  client: Pick<LocalServerClient, "getHardwareCatalogue">,
): Promise<HardwareConnectorCatalog> => parseHardwareConnectorCatalog(await client.getHardwareCatalogue());

/** What the user may see and give: an adapter that nobody has reviewed is none of it. */
export const visibleHardwareConnectorDefinitions = ({ connectors }: HardwareConnectorCatalog) =>
  connectors.filter(
    ({ resource_kind, enabled, review_state }) =>
      resource_kind !== "protocol_endpoint" || (enabled && review_state === "verified"),
  );

export type HardwareGrantTarget = { provider: string; target_kind: string; target_id: string };

/** What a grant of this thing is about. */
export function grantTargetForHardwareConnector(
  { authorization }: Pick<HardwareConnectorDefinition, "authorization">,
  resourceID: string,
): HardwareGrantTarget {
  const { target_kind, target_id_mode, fixed_target_id = "" } = authorization;
  const target_id = (target_id_mode === "fixed" ? fixed_target_id : resourceID).trim();
  const provider = `${target_kind}:${target_id}`;
  if (!target_id || CONTROL.test(target_id) || provider.length > LONGEST_ID) refuse("TARGET_ID_REQUIRED");
  return { provider, target_kind, target_id };
}
