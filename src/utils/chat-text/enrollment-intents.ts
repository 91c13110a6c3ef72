import { isPrivateIPv4 } from "#src/utils/private-address.ts";
import {
  CONNECTOR_ENROLLMENT_INTENT_FENCE,
  HARDWARE_CAMERA_INTENT_FENCE,
  HARDWARE_ENROLLMENT_INTENT_FENCE,
} from "#shared/chat-wire.ts";
import { isOneOf, isRecord, plainRecord, readJson } from "#shared/readers.ts";
import { fencedBlocks } from "./fenced-blocks.ts";

export const HARDWARE_TYPES = ["camera", "tv", "printer3d", "pc_node"] as const;
export type HardwareType = (typeof HARDWARE_TYPES)[number];
/** What can be found in a network. */
const NETWORK_TYPES = ["camera", "tv"];
const PROTOCOL_PURPOSES = ["read", "control", "events"] as const;

type NetworkScope = { networkCIDR?: string; networkMode?: "current" };
export type HardwareEnrollmentIntent = { kind: "hardware"; requestedTypes: HardwareType[] } & NetworkScope;
export type EnrollmentItem =
  | { resourceKind: string }
  | { resourceKind: "protocol_endpoint"; adapterId: string; purpose?: (typeof PROTOCOL_PURPOSES)[number] };
export type ConnectorEnrollmentIntent = { kind: "connector_enrollment"; items: EnrollmentItem[] } & NetworkScope;

type Fields = Record<string, unknown>;
const MOST_ITEMS = 8;
const LONGEST_BLOCK = 16_384;
const CATALOG_ID = /^[a-z0-9][a-z0-9._:-]{0,127}$/i;

/**
 * An agent can ask for things at home inside its reply. The reply is untrusted: a request names kinds and nothing else,
 * and one with anything more in it is none.
 */
function blockOf(content: string, label: string): Fields | undefined {
  const [first] = fencedBlocks(content, label);
  return first && first.body.length <= LONGEST_BLOCK ? readJson(first.body, plainRecord) : undefined;
}

const hasOnly = (fields: Fields, ...names: string[]): boolean =>
  Object.keys(fields).every((name) => names.includes(name));

/** A small private network, in its one spelling. */
export function normalizePrivateDiscoveryCIDR(value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > 32) return undefined;
  const found = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})(?:\/(\d{1,2}))?$/.exec(value.trim());
  if (!found) return undefined;
  const [a = 0, b = 0, c = 0, d = 0] = found.slice(1, 5).map(Number);
  const bits = Number(found[5] ?? 24);
  if (!isPrivateIPv4([a, b, c, d]) || bits < 24 || bits > 30) return undefined;
  return `${a}.${b}.${c}.${d & (256 - 2 ** (32 - bits))}/${bits}`;
}

/** Undefined where the scope can't be read; an empty one where there is none. */
export function parseNetworkScope(value: unknown): NetworkScope | undefined {
  if (value === undefined) return {};
  if (!isRecord(value) || !hasOnly(value, "mode", "cidr")) return undefined;
  const { mode, cidr } = value;
  if (mode !== undefined) return mode === "current" && cidr === undefined ? { networkMode: "current" } : undefined;
  const networkCIDR = normalizePrivateDiscoveryCIDR(cidr);
  return networkCIDR === undefined ? undefined : { networkCIDR };
}

const isScoped = (scope: NetworkScope) => Object.keys(scope).length > 0;

export function parseHardwareEnrollmentIntent(content = ""): HardwareEnrollmentIntent | undefined {
  const block = blockOf(content, HARDWARE_ENROLLMENT_INTENT_FENCE);
  const names = ["schema_version", "kind", "discovery_requested", "requested_types", "network_scope"];
  if (!block || !hasOnly(block, ...names)) return undefined;
  const { schema_version, kind, discovery_requested, requested_types: asked } = block;
  if (schema_version !== "1" || kind !== "hardware" || discovery_requested !== true || !Array.isArray(asked))
    return undefined;
  const types = asked.filter((type) => isOneOf(HARDWARE_TYPES, type));
  const scope = parseNetworkScope(block["network_scope"]);
  if (types.length < asked.length || !types.length || !scope) return undefined;
  if (isScoped(scope) && !types.every((type) => NETWORK_TYPES.includes(type))) return undefined;
  return { kind: "hardware", requestedTypes: [...new Set(types)], ...scope };
}

/** Older agents only ask for cameras. */
export function parseHardwareEnrollmentIntentCompat(content = ""): HardwareEnrollmentIntent | undefined {
  const intent = parseHardwareEnrollmentIntent(content);
  if (intent) return intent;
  const block = blockOf(content, HARDWARE_CAMERA_INTENT_FENCE);
  const isCamera =
    block?.["version"] === 1 &&
    block["kind"] === "camera" &&
    block["discovery_requested"] === true &&
    hasOnly(block, "version", "kind", "discovery_requested");
  return isCamera ? { kind: "hardware", requestedTypes: ["camera"] } : undefined;
}

function readItem(item: unknown): EnrollmentItem | undefined {
  if (!isRecord(item)) return undefined;
  const { resource_kind: resourceKind, adapter_id: adapterId, purpose } = item;
  if (typeof resourceKind !== "string") return undefined;
  if (resourceKind !== "protocol_endpoint") {
    return CATALOG_ID.test(resourceKind) && hasOnly(item, "resource_kind") ? { resourceKind } : undefined;
  }
  if (!hasOnly(item, "resource_kind", "adapter_id", "purpose")) return undefined;
  if (typeof adapterId !== "string" || !CATALOG_ID.test(adapterId)) return undefined;
  if (purpose === undefined) return { resourceKind, adapterId };
  return isOneOf(PROTOCOL_PURPOSES, purpose) ? { resourceKind, adapterId, purpose } : undefined;
}

export function parseConnectorEnrollmentIntent(content = ""): ConnectorEnrollmentIntent | undefined {
  const block = blockOf(content, CONNECTOR_ENROLLMENT_INTENT_FENCE);
  if (!block || !hasOnly(block, "schema_version", "kind", "setup_requested", "items", "network_scope"))
    return undefined;
  const { schema_version, kind, setup_requested, items: asked } = block;
  const isAsked = schema_version === "2" && kind === "connector_enrollment" && setup_requested === true;
  if (!isAsked || !Array.isArray(asked) || !asked.length || asked.length > MOST_ITEMS) return undefined;
  const read = asked.map(readItem);
  const scope = parseNetworkScope(block["network_scope"]);
  if (!scope || read.some((item) => !item)) return undefined;
  const items = new Map<string, EnrollmentItem>();
  for (const item of read) {
    const key = item && ("adapterId" in item ? `protocol ${item.adapterId}` : item.resourceKind);
    if (item && key && !items.has(key)) items.set(key, item);
  }
  const all = [...items.values()];
  if (isScoped(scope) && !all.every(({ resourceKind }) => NETWORK_TYPES.includes(resourceKind))) return undefined;
  return { kind: "connector_enrollment", items: all, ...scope };
}

export type EnrollmentIntent = HardwareEnrollmentIntent | ConnectorEnrollmentIntent;

/** The newest form first. An agent may say the same in an older one, too. */
const FORMS: [label: string, read: (block: string) => EnrollmentIntent | undefined][] = [
  [CONNECTOR_ENROLLMENT_INTENT_FENCE, parseConnectorEnrollmentIntent],
  [HARDWARE_ENROLLMENT_INTENT_FENCE, parseHardwareEnrollmentIntent],
  [HARDWARE_CAMERA_INTENT_FENCE, parseHardwareEnrollmentIntentCompat],
];

/** All things at home that a reply asks for, each once, and whether something of it can't be read. */
export function enrollmentIntents(content: string): { intents: EnrollmentIntent[]; isIncomplete: boolean } {
  let isIncomplete = false;
  for (const [label, read] of FORMS) {
    const blocks = fencedBlocks(content, label);
    const intents = blocks.flatMap(({ start, end }) => read(content.slice(start, end)) ?? []);
    isIncomplete = isIncomplete || intents.length < blocks.length;
    if (intents.length > 0) {
      const each = new Map(intents.map((intent) => [JSON.stringify(intent), intent]));
      return { intents: [...each.values()], isIncomplete: intents.length < blocks.length };
    }
  }
  return { intents: [], isIncomplete };
}
