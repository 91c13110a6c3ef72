import { BoundedMap } from "#shared/bounded-map.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { dictionary, filledText, flag, list, oneOf, optional, record } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import type { Choice } from "./selection.ts";

const KEY = STORAGE_KEYS.connectorChoicesOwed;
const MOST = 64;

const one = record({
  provider: filledText(512),
  enabled: flag,
  target_kind: optional(oneOf("custom_api", "custom_mcp")),
  target_id: optional(filledText(512)),
});
const stored = dictionary(list(one, 256), MOST);
/** Where the computer has no room, they last as long as the page. */
const here = new BoundedMap<string, Choice>(MOST);

/** Agents are called the same on many devices. */
const keyOf = (id: string) => `${canonicalSn(useConnectionStore.getState().targetSn ?? "") ?? ""} ${id}`;

/**
 * What the user has chosen for a chat and the device doesn't have yet: the chat isn't made, or it has begun although
 * the device didn't take the choice. It holds for every message, also after a restart, until the device has it. By
 * conversation, or by `provisionalId` of an agent's next one.
 */
export function owedChoice(id: string): Choice | undefined {
  const key = keyOf(id);
  const kept = stored(readOwnedRecord(KEY)) ?? {};
  return here.get(key) ?? (Object.hasOwn(kept, key) ? kept[key] : undefined);
}

function change(id: string, choice: Choice | undefined): boolean {
  const key = keyOf(id);
  const { [key]: _before, ...others } = stored(readOwnedRecord(KEY)) ?? {};
  const entries: [string, unknown][] = Object.entries(others);
  if (choice) entries.push([key, choice]);
  return writeOwnedRecord(KEY, Object.fromEntries(entries.slice(-MOST)));
}

export function oweChoice(id: string, choice: Choice): void {
  here.delete(keyOf(id));
  if (!change(id, choice)) here.set(keyOf(id), choice);
}

export function forgetOwedChoice(id: string): void {
  if (!owedChoice(id)) return;
  here.delete(keyOf(id));
  change(id, undefined);
}
