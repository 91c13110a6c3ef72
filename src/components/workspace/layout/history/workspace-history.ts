/** One visit of a place in the workspace window. */
export type HistoryEntry = {
  /** Its position in the window's history. A later visit can take the same position, so `key` tells them apart. */
  index: number;
  key: string;
  href: string;
  /** Whether back and forward may lead here. */
  eligible: boolean;
  conversationId?: string | undefined;
};

export type WorkspaceHistory = { entries: readonly HistoryEntry[]; current?: HistoryEntry | undefined };

export type Direction = -1 | 1;

export const MAX_HISTORY_ENTRIES = 100;

/** Keeps as many entries as allowed around the current one. */
export function boundedSnapshot(entries: readonly HistoryEntry[], current: HistoryEntry): WorkspaceHistory {
  if (entries.length <= MAX_HISTORY_ENTRIES) return { entries, current };
  const place = entries.findIndex(({ index }) => index === current.index);
  const centred = Math.min(place - Math.floor(MAX_HISTORY_ENTRIES / 2), entries.length - MAX_HISTORY_ENTRIES);
  const start = Math.max(0, centred);
  return { entries: entries.slice(start, start + MAX_HISTORY_ENTRIES), current };
}

/** Every action but the three named ones moves along the history without changing it. */
export function reduceWorkspaceHistory(state: WorkspaceHistory, entry: HistoryEntry, action: string): WorkspaceHistory {
  const { entries, current } = state;
  const afresh = { entries: [entry], current: entry };
  if (action === "RESET" || !current) return afresh;
  if (action === "PUSH") return boundedSnapshot([...entries.filter(({ index }) => index < entry.index), entry], entry);
  const others = entries.filter(({ index }) => index !== entry.index);
  const next = [...others, entry].sort((a, b) => a.index - b.index);
  if (action === "REPLACE") return boundedSnapshot(next, entry);
  const isKnown = entries.some(({ index, key }) => index === entry.index && key === entry.key);
  return isKnown ? { entries: next, current: entry } : afresh;
}

/** The nearest place on that side that can be shown and isn't the one that is. */
export function findWorkspaceHistoryTarget(
  { entries, current }: WorkspaceHistory,
  direction: Direction,
  invalidSessionIds: ReadonlySet<string>,
): HistoryEntry | undefined {
  if (!current) return undefined;
  const nearestFirst = direction < 0 ? entries.toReversed() : entries;
  return nearestFirst.find(
    ({ index, href, eligible, conversationId }) =>
      (index - current.index) * direction > 0 &&
      eligible &&
      href !== current.href &&
      !(conversationId && invalidSessionIds.has(conversationId)),
  );
}
