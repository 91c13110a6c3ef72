import { create } from "zustand";
import { BoundedMap } from "#shared/bounded-map.ts";
import { constant, finite, flag, list, nullable, optional, record, text, whole } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import type { ChatReadingAnchor } from "./reading-anchor.ts";
import { chatViewKey, type ChatViewScope } from "./scope.ts";

/** The view follows the end of the conversation, or stands at the anchor. */
export type ChatScrollPosition = { following: boolean; anchor: ChatReadingAnchor | null };
type Entry = { scope: ChatViewScope; position: ChatScrollPosition };
type Positions = ReadonlyMap<string, Entry>;

const MAX_CONVERSATIONS = 200;
/** Local storage is small and shared by all features. */
const MAX_STORED_CHARS = 262_144;
const KEY = STORAGE_KEYS.chatScrollMemory;

const stored = record({
  version: constant(1),
  entries: list(
    record({
      scope: record({ accountId: text(), deviceSn: text(), sessionId: text(), place: optional(text()) }),
      position: record({
        following: flag,
        anchor: nullable(record({ messageId: text(), stableId: optional(text()), index: whole, offset: finite })),
      }),
    }),
  ),
});

function readStored(): Positions {
  try {
    const entries = stored(storage.getObject(KEY))?.entries ?? [];
    return newestOf(entries.map((entry) => [chatViewKey(entry.scope), entry]));
  } catch {
    return new Map();
  }
}

const newestOf = (entries: [string, Entry][]): Positions => new Map(entries.slice(-MAX_CONVERSATIONS));

/** Windows share the stored entry, so a change is made to what stands there now, not to what this window knows. */
function changeStored(change: (entries: Positions) => Positions): void {
  const entries = [...change(readStored()).values()];
  const sizes = entries.map((entry) => JSON.stringify(entry).length + 1);
  let size = sizes.reduce((sum, one) => sum + one, 0);
  let oldest = 0;
  while (size > MAX_STORED_CHARS) size -= sizes[oldest++]!;
  storage.keep(KEY, { version: 1, entries: entries.slice(oldest) });
}

/** What began to be watched in an earlier generation than this can't be written any more; and that of all. */
const clearedAt = new BoundedMap<string, number>(MAX_CONVERSATIONS);
let allClearedAt = 0;

const sessionKeyOf = ({ accountId, deviceSn, sessionId }: ChatViewScope) =>
  chatViewKey({ accountId, deviceSn, sessionId });

/** Positions by conversation, the oldest first. Clearing raises the generation, which bars late writes. */
export const useChatScrollMemoryStore = create<{ positions: Positions; generation: number }>(() => ({
  positions: readStored(),
  generation: 0,
}));

export function readChatScrollMemory(scope: ChatViewScope | undefined): ChatScrollPosition | undefined {
  return scope && useChatScrollMemoryStore.getState().positions.get(chatViewKey(scope))?.position;
}

export function writeChatScrollMemory(
  scope: ChatViewScope | undefined,
  { following, anchor }: ChatScrollPosition,
  generation?: number,
): void {
  const memory = useChatScrollMemoryStore.getState();
  if (!scope) return;
  if (generation !== undefined && generation < Math.max(allClearedAt, clearedAt.get(sessionKeyOf(scope)) ?? 0)) return;
  const { accountId, deviceSn, sessionId, place } = scope;
  const key = chatViewKey(scope);
  const entry: Entry = {
    scope: { accountId, deviceSn, sessionId, ...(place && { place }) },
    position: { following, anchor: anchor && { ...anchor } },
  };
  const withEntry = (positions: Positions) =>
    newestOf([...[...positions].filter(([other]) => other !== key), [key, entry]]);
  useChatScrollMemoryStore.setState({ positions: withEntry(memory.positions) });
  changeStored(withEntry);
}

export function clearChatSessionScrollMemory(accountId: string, deviceSn: string, sessionId: string): void {
  const key = sessionKeyOf({ accountId, deviceSn, sessionId });
  const without = (positions: Positions) =>
    new Map([...positions].filter(([, { scope }]) => sessionKeyOf(scope) !== key));
  const { positions, generation } = useChatScrollMemoryStore.getState();
  clearedAt.set(key, generation + 1);
  useChatScrollMemoryStore.setState({ positions: without(positions), generation: generation + 1 });
  changeStored(without);
}

export function clearChatScrollMemory(): void {
  allClearedAt = useChatScrollMemoryStore.getState().generation + 1;
  useChatScrollMemoryStore.setState({ positions: new Map(), generation: allClearedAt });
  storage.keep(KEY, undefined);
}
