import { ConnectorLimitError } from "./failures.ts";
import type { ConnectorFreshnessResource } from "./keys.ts";

export const MAX_RESULT_BYTES = 262_144;
const MOST_PROVIDERS = 128;
const MOST_ITEMS = 256;
const COUNTED: Record<string, { most: number; message: string }> = {
  connections: { most: 256, message: "Connector catalog exceeds the connection limit" },
  tools: { most: 512, message: "Connector resource exceeds the tool limit" },
  disabled_tools: { most: 512, message: "Connector resource exceeds the policy tool reference limit" },
};
const isAddress = (field: string) => field === "url" || field.endsWith("_url");
const isLabel = (field: string) => /(^|_)(id|name|alias|key|kind|category|status)$/.test(field);

const encoder = new TextEncoder();
/** A letter takes three bytes at most, so most texts needn't be counted. */
const isLonger = (text: string, most: number) => text.length * 3 > most && encoder.encode(text).length > most;

export function bytesOf(value: unknown): number {
  const json = JSON.stringify(value);
  return json === undefined ? 0 : encoder.encode(json).length;
}

/** Why a result may not be kept; undefined when it may. */
export function validateResourceShape(resource: ConnectorFreshnessResource, data: unknown) {
  const fails = (message: string) => new ConnectorLimitError(message);
  if (!Array.isArray(data)) return fails("Connector resource must be a bounded list");
  if (resource.kind === "catalog") {
    if (data.length > MOST_PROVIDERS) return fails("Connector catalog exceeds the provider limit");
  } else if (data.length > MOST_ITEMS) return fails("Connector resource exceeds the item limit");

  const counts: Record<string, number> = {};
  const seen = new Set<object>();
  const waiting: [field: string, value: unknown][] = [["", data]];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [field, value] = next;
    if (typeof value === "string") {
      if (isAddress(field) && isLonger(value, 2048)) {
        return fails("Connector resource contains a URL over the byte limit");
      }
      if (isLabel(field) && isLonger(value, 512)) {
        return fails("Connector resource contains an identifier or label over the byte limit");
      }
    }
    if (typeof value !== "object" || value === null) continue;
    if (seen.has(value)) return fails("Connector resource is not serializable");
    seen.add(value);
    if (!Array.isArray(value)) {
      for (const name in value) waiting.push([name, (value as Record<string, unknown>)[name]]);
      continue;
    }
    const limit = Object.hasOwn(COUNTED, field) ? COUNTED[field] : undefined;
    if (limit) {
      counts[field] = (counts[field] ?? 0) + value.length;
      if (counts[field] > limit.most) return fails(limit.message);
    }
    for (const item of value) waiting.push([field, item]);
  }
  return undefined;
}

/**
 * As many of the records as may be kept together, in their order. One that takes too much room is left out by itself,
 * so that it can't hide the others.
 */
export function fitting<Item extends { connections?: readonly unknown[] }>(items: readonly Item[]): Item[] {
  const kept: Item[] = [];
  let [bytes, connections] = [2, 0];
  for (const item of items) {
    if (kept.length >= MOST_PROVIDERS) break;
    const size = bytesOf(item) + 1;
    const accounts = item.connections?.length ?? 0;
    if (size > MAX_RESULT_BYTES / 8 || bytes + size > MAX_RESULT_BYTES || connections + accounts > 256) continue;
    kept.push(item);
    bytes += size;
    connections += accounts;
  }
  return kept;
}
