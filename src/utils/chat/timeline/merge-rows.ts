import { highest, withChanges } from "./changes.ts";
import { findRow, insertRow, replaceRow } from "./host-rows.ts";
import type { AppActivity, SteerActivity, ThinkingActivity, ToolActivity, ToolRecord } from "./records.ts";
import { rankOfRow, timelineStatusRank } from "./status-rank.ts";

/**
 * Merges further copies of a turn's rows into its rows. The same list when nothing changed. Copies of a late page
 * bring back no row that a newer page no longer had.
 */
export function mergeRows(
  rows: readonly AppActivity[],
  copies: readonly AppActivity[],
  late = false,
): readonly AppActivity[] {
  const merged = [...rows];
  const isComplete = late && rows.some(({ updatedSeq }) => updatedSeq !== undefined);
  /** Each is the counterpart of one copy only. */
  const met = new Set<AppActivity>();
  let changed = false;
  for (const copy of copies) {
    const at = findCopy(merged, copy, met);
    const known = merged[at];
    if (known ? late && known.visible === false : isComplete) continue;
    const row = mergeRow(known, copy);
    met.add(row);
    if (row === known) continue;
    if (known) replaceRow(merged, at, row);
    else insertRow(merged, row);
    changed = true;
  }
  return changed ? merged : rows;
}

function findCopy(rows: readonly AppActivity[], copy: AppActivity, met: ReadonlySet<AppActivity>): number {
  const at = findRow(rows, copy);
  if (at >= 0 || copy.kind !== "thinking") return at;
  // Some devices name the item of a thought only live, only stored, or never; there the text itself tells.
  const find = (isSame: (row: ThinkingActivity) => boolean) =>
    rows.findIndex(
      (row) =>
        row.kind === "thinking" &&
        !(row.itemId && copy.itemId) &&
        row.activityId === undefined &&
        !met.has(row) &&
        isSame(row),
    );
  const same = find(({ text }) => text === copy.text);
  if (same >= 0) return same;
  const { lastFanoutSeq: reach = Infinity } = copy;
  const begun = find(({ text, lastFanoutSeq = 0 }) =>
    // One that has only just begun.
    text === "" ? reach >= lastFanoutSeq : text.startsWith(copy.text) || copy.text.startsWith(text),
  );
  // Words that never came have left holes in it.
  return begun >= 0 ? begun : find(({ lastFanoutSeq = Infinity }) => lastFanoutSeq <= (copy.lastFanoutSeq ?? -1));
}

/** Rows as plain fields; spreading several of the row kinds at once would make the compiler try every combination. */
type Fields = Record<string, unknown>;

/** One row out of two copies of it. Answers `prior` itself when the other copy adds nothing. */
export function mergeRow(prior: AppActivity | undefined, next: AppActivity): AppActivity {
  if (prior?.kind !== next.kind) return next;
  const [newer, older] = isAhead(prior, next) ? [prior, next] : [next, prior];
  const merged: Fields = {
    ...(older as Fields),
    ...(newer as Fields),
    ...latestStatus(newer, older),
    ...ownFields(prior, next, newer),
    ...timing(prior, next),
    id: prior.id,
    index: prior.index ?? next.index,
    visible: newer.visible,
    lastFanoutSeq: highest(prior.lastFanoutSeq, next.lastFanoutSeq),
    updatedSeq: highest(prior.updatedSeq, next.updatedSeq),
    persistUnsaved: next.persistUnsaved,
  };
  return withChanges(prior as Fields, merged) as AppActivity;
}

/** Whether the copy on the screen has seen more of the turn than the other one. */
function isAhead(prior: AppActivity, next: AppActivity): boolean {
  if ("v" in prior && "v" in next && prior.v !== undefined && next.v !== undefined && prior.v !== next.v) {
    return prior.v > next.v;
  }
  for (const number of ["lastFanoutSeq", "updatedSeq"] as const) {
    const [a, b] = [prior[number], next[number]];
    if (a !== undefined && b !== undefined && a !== b) return a > b;
  }
  const [rank, other] = [rankOfRow(prior), rankOfRow(next)];
  if (rank !== other) return rank > other;
  // What has ended is stored as it came to be.
  if (rank > 1) return false;
  return "text" in prior && "text" in next && prior.text.length > next.text.length && prior.text.startsWith(next.text);
}

/** A status never goes back, whichever copy has seen more. */
function latestStatus(newer: AppActivity, older: AppActivity): Fields {
  if (newer.kind === "tool" || newer.kind === "todo" || older.kind === "tool" || older.kind === "todo") return {};
  const rank = rankOfRow(newer);
  return rank !== 0 && rank < rankOfRow(older) ? { status: older.status } : {};
}

function ownFields(prior: AppActivity, next: AppActivity, newer: AppActivity): Fields {
  if (prior.kind === "tool" && next.kind === "tool") return { tool: mergeTool(prior, next) };
  if (prior.kind === "steer" && next.kind === "steer") return steerState(prior, next);
  if ((prior.kind === "text" || prior.kind === "thinking") && newer === next && "text" in next) {
    // A text that the device left out, or stored only in part before the turn broke off, is still on the screen.
    const omitted = next.kind === "text" && next.canonicalOmitted === true && next.text === "";
    const brokenOff = rankOfRow(next) === 3 && prior.text.startsWith(next.text);
    if (omitted || brokenOff) return { text: prior.text };
  }
  return {};
}

/** Start and end come from one copy, because screen and device may count by different clocks. */
function timing(prior: AppActivity, next: AppActivity): Fields {
  const stays = prior.finishedAt !== undefined || next.finishedAt === undefined;
  const { finishedAt, durationMs } = stays ? prior : next;
  const startedAt = stays ? (prior.startedAt ?? next.startedAt) : next.startedAt;
  return { startedAt, finishedAt, durationMs };
}

/** Once applied, a steer stays so; before that it can be dropped for good. */
function steerState(a: SteerActivity, b: SteerActivity): Fields {
  const applied = [a, b].find((steer) => steer.phase === "applied");
  const state = applied ?? [a, b].find((steer) => steer.status === "superseded") ?? a;
  return { phase: state.phase, status: state.status };
}

function mergeTool(prior: ToolActivity, next: ToolActivity): ToolRecord {
  const [rank, other] = [timelineStatusRank(prior.tool.status), timelineStatusRank(next.tool.status)];
  const seenAsFar =
    prior.lastFanoutSeq !== undefined && next.lastFanoutSeq !== undefined && prior.lastFanoutSeq >= next.lastFanoutSeq;
  const preferPrior = rank === other ? seenAsFar : other !== 0 && rank > other;
  return preferPrior ? mergeLiveToolMetadata(prior.tool, next.tool) : mergeLiveToolMetadata(next.tool, prior.tool);
}

/** Details of the preferred copy, each falling back to the other's; times of the other one, if it has them. */
export function mergeLiveToolMetadata(preferred: ToolRecord, other: ToolRecord): ToolRecord {
  const { startedAt, finishedAt, durationMs } =
    other.finishedAt !== undefined || preferred.finishedAt === undefined ? { ...preferred, ...other } : preferred;
  return withChanges<ToolRecord>({ ...other, ...preferred }, { startedAt, finishedAt, durationMs });
}
