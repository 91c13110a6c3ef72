import { timelineStatusRank } from "../status-rank.ts";
import type { TimelineRow, ToolRow } from "./rows.ts";
import type { ToolIconType } from "./tool-icon.ts";

/** Calls of one source that follow each other directly. */
export type ToolGroup = { kind: "tool-group"; sourceId: string; sourceLabel: string; items: readonly ToolRow[] };

export function groupAdjacentTools(rows: readonly TimelineRow[]): (TimelineRow | ToolGroup)[] {
  const grouped: (TimelineRow | ToolGroup)[] = [];
  let run: ToolRow[] = [];
  const flush = () => {
    const [first, second] = run;
    if (first && second) {
      const { id = "", label = "" } = first.source ?? {};
      grouped.push({ kind: "tool-group", sourceId: id, sourceLabel: label.trim() || id, items: run });
    } else if (first) grouped.push(first);
    run = [];
  };
  for (const row of rows) {
    const sourceId = "kind" in row && row.kind === "tool" ? row.source?.id : undefined;
    if (run.length && run[0]?.source?.id !== sourceId) flush();
    if (sourceId) run.push(row as ToolRow);
    else grouped.push(row);
  }
  flush();
  return grouped;
}

export type ToolGroupHeading = {
  kind: "typed" | "mixed";
  toolType?: ToolIconType;
  count: number;
  running: boolean;
  sourceLabel: string;
};

/** A group whose calls all do the same says what; else it only names its source. */
export function toolGroupHeadingView(
  { items, sourceLabel }: ToolGroup,
  resolveType: (name: string) => ToolIconType,
  terminal = false,
): ToolGroupHeading {
  const [toolType, ...others] = new Set(items.map(({ name }) => resolveType(name)));
  const running = !terminal && items.some(({ status }) => timelineStatusRank(status) < 2);
  const common = { count: items.length, running, sourceLabel };
  return toolType && !others.length ? { kind: "typed", toolType, ...common } : { kind: "mixed", ...common };
}

export const countFailed = (items: readonly ToolRow[]): number =>
  items.filter(({ status }) => timelineStatusRank(status) === 3).length;
