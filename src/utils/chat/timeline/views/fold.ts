import { isReplyRow, isTimelineItemRow, type TimelineRow } from "./rows.ts";

export type FoldedTurn = { collapsed: boolean; rows: readonly TimelineRow[]; hidden: readonly TimelineRow[] };

/** What stays of a turn once its steps are folded away: the answer, and what the user said with what that answered. */
export function foldTurn(
  rows: readonly TimelineRow[],
  terminal: boolean,
  history = false,
  userCollapsed?: boolean,
): FoldedTurn {
  const items = rows.filter(isTimelineItemRow);
  const collapsed = items.some(({ kind }) => kind !== "text") && (userCollapsed ?? (terminal || history));
  if (!collapsed) return { collapsed, rows, hidden: [] };

  const kept = new Set<TimelineRow | undefined>([items.findLast(({ kind }) => kind === "text") ?? items.at(-1)]);
  let text: TimelineRow | undefined;
  for (const row of rows) {
    if (isReplyRow(row)) kept.add(row).add(text);
    else if (!isTimelineItemRow(row)) kept.add(row);
    else if (row.kind === "text") text = row;
  }
  return { collapsed, rows: rows.filter((row) => kept.has(row)), hidden: rows.filter((row) => !kept.has(row)) };
}
