import { ConnectorLimitError } from "./failures.ts";
import type { ConnectorFreshnessResource } from "./keys.ts";

export const MAX_RESULT_BYTES = 262_144;
const MOST_PROVIDERS = 128;
export const MOST_ITEMS = 256;
const MOST_CONNECTIONS = 256;
const MOST_LABEL_BYTES = 512;
const COUNTED: Record<string, { most: number; message: string }> = {
  connections: { most: MOST_CONNECTIONS, message: "Connector catalog exceeds the connection limit" },
  tools: { most: 512, message: "Connector resource exceeds the tool limit" },
  disabled_tools: { most: 512, message: "Connector resource exceeds the policy tool reference limit" },
};
const isAddress = (field: string) => field === "url" || field.endsWith("_url");
const isLabel = (field: string) => /(^|_)(id|name|alias|key|kind|category|status)$/.test(field);

const encoder = new TextEncoder();
/** A letter takes three bytes at most, so most texts needn't be counted. */
const isLonger = (text: string, most: number) => text.length * 3 > most && encoder.encode(text).length > most;

/** Counting a long list takes longer than reading it, and nobody changes one that was read. */
const counted = new WeakMap<object, number>();

export function bytesOf(value: object): number {
  const known = counted.get(value);
  if (known !== undefined) return known;
  const bytes = encoder.encode(JSON.stringify(value)).length;
  counted.set(value, bytes);
  return bytes;
}

/** Why a result may not be kept; undefined when it may. */
export function validateResourceShape(resource: ConnectorFreshnessResource, data: unknown) {
  const fails = (message: string) => new ConnectorLimitError(message);
  if (!Array.isArray(data)) return fails("Connector resource must be a bounded list");
  if (resource.kind === "catalog") {
    if (data.length > MOST_PROVIDERS) return fails("Connector catalog exceeds the provider limit");
  } else if (data.length > MOST_ITEMS) return fails("Connector resource exceeds the item limit");

  const counts: Record<string, number> = {};
  const seen = new Set<object>([data]);
  const waiting: { field: string; value: object }[] = [{ field: "", value: data }];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { field, value } = next;
    const isList = Array.isArray(value);
    const limit = isList && Object.hasOwn(COUNTED, field) ? COUNTED[field] : undefined;
    if (limit) {
      counts[field] = (counts[field] ?? 0) + (value as unknown[]).length;
      if (counts[field] > limit.most) return fails(limit.message);
    }
    // The items of a list are called like the list.
    const inside = Array.isArray(value) ? value : Object.values(value);
    const names = isList ? undefined : Object.keys(value);
    for (let at = 0; at < inside.length; at++) {
      const inner: unknown = inside[at];
      // Most texts are too short to break any limit, whatever they are.
      if (typeof inner === "string" && inner.length * 3 <= MOST_LABEL_BYTES) continue;
      const called = names?.[at] ?? field;
      if (typeof inner === "string") {
        const refused = longText(called, inner);
        if (refused) return fails(refused);
      } else if (typeof inner === "object" && inner !== null) {
        if (seen.has(inner)) return fails("Connector resource is not serializable");
        seen.add(inner);
        waiting.push({ field: called, value: inner });
      }
    }
  }
  return undefined;
}

function longText(field: string, text: string): string | undefined {
  if (isAddress(field)) {
    return isLonger(text, 2048) ? "Connector resource contains a URL over the byte limit" : undefined;
  }
  const message = "Connector resource contains an identifier or label over the byte limit";
  return isLabel(field) && isLonger(text, MOST_LABEL_BYTES) ? message : undefined;
}

/**
 * As many of the records as may be kept together, in their order. One that takes too much room is left out by itself,
 * so that it can't hide the others.
 */
export function fitting<Item extends object>(items: readonly Item[], most = MOST_PROVIDERS): readonly Item[] {
  const accountsOf = (item: { connections?: readonly unknown[] }) => item.connections?.length ?? 0;
  const all = items.reduce((sum, item) => sum + accountsOf(item), 0);
  if (items.length <= most && all <= MOST_CONNECTIONS && bytesOf(items) <= MAX_RESULT_BYTES) return items;
  const kept: Item[] = [];
  let [bytes, connections] = [2, 0];
  for (const item of items) {
    if (kept.length >= most) break;
    const size = bytesOf(item) + 1;
    const accounts = accountsOf(item);
    if (size > MAX_RESULT_BYTES / 8 || bytes + size > MAX_RESULT_BYTES || connections + accounts > MOST_CONNECTIONS)
      continue;
    kept.push(item);
    bytes += size;
    connections += accounts;
  }
  return kept;
}
