import { highest, sameData } from "./changes.ts";
import { findRow, insertRow, replaceRow } from "./host-rows.ts";
import { mergeRow } from "./merge-rows.ts";
import type { ActivityDelta, LiveBatch } from "./batches.ts";
import type { AppActivity, TextActivity, ThinkingActivity } from "./records.ts";
import { activityIdentity, sameActivityRow } from "./row-identity.ts";
import { rankOfRow } from "./status-rank.ts";

/*
 * Each of these changes a host's rows in place, which the caller copied, and answers whether it changed anything.
 */

type Streamed = TextActivity | ThinkingActivity;
const isStreamed = (row: AppActivity | undefined): row is Streamed => row?.kind === "text" || row?.kind === "thinking";

/** A replay or an older stream brings again what the row has already taken in. */
const isRepetition = (row: AppActivity, fanoutSeq: number | undefined) =>
  fanoutSeq !== undefined && row.lastFanoutSeq !== undefined && fanoutSeq <= row.lastFanoutSeq;

/** A text that was built from live frames says how far they reach. */
function asLive<Row extends AppActivity>(row: Row): Row {
  if (row.kind !== "text") return row;
  const reach = row.lastFanoutSeq === undefined ? {} : { lastFanoutSeq: row.lastFanoutSeq };
  return { ...row, textBodyAuthority: { source: "live", ...reach } };
}

function reaching<Row extends AppActivity>(row: Row, fanoutSeq: number | undefined): Row {
  const reach = highest(row.lastFanoutSeq, fanoutSeq);
  return reach === undefined ? row : { ...row, lastFanoutSeq: reach };
}

export function acceptsLiveUpdate(stored: AppActivity, incoming: AppActivity): boolean {
  if ("v" in stored && "v" in incoming && stored.v !== undefined && incoming.v !== undefined) {
    if (incoming.v <= stored.v) return false;
  }
  const rank = rankOfRow(incoming);
  return rank === 0 || rank >= rankOfRow(stored);
}

export function upsertLiveItem(rows: AppActivity[], row: AppActivity): boolean {
  const ended = row.kind === "tool" && endOpenThinking(rows, { ...row.tool, ...row });
  return upsertRow(rows, row) || ended;
}

function upsertRow(rows: AppActivity[], row: AppActivity): boolean {
  const at = findLive(rows, row);
  const stored = rows[at];
  if (!stored) {
    insertRow(rows, asLive(row));
    return true;
  }
  if (stored.kind === "steer" && row.kind === "steer") {
    const merged = mergeRow(stored, row);
    replaceRow(rows, at, merged);
    return merged !== stored;
  }
  if (!acceptsLiveUpdate(stored, row)) return false;
  const next = { ...row, id: stored.id };
  if (stored.index !== undefined) next.index = stored.index;
  if (stored.activityId !== undefined) next.activityId = stored.activityId;
  const merged = asLive(reaching(next, stored.lastFanoutSeq));
  if (sameData(merged, stored)) return false;
  replaceRow(rows, at, merged);
  return true;
}

/** A call may be stored without the item that it has live, or the other way round: then a replay brings it again. */
function findLive(rows: readonly AppActivity[], row: AppActivity): number {
  const at = findRow(rows, row, { strictItemIdentity: true });
  if (at >= 0 || row.kind !== "tool") return at;
  return rows.findIndex((other) => isRepetition(other, row.lastFanoutSeq) && sameActivityRow(other, row));
}

export function applyStarted(rows: AppActivity[], started: AppActivity): boolean {
  const at = findStreamed(rows, started, started.lastFanoutSeq);
  const stored = rows[at];
  if (!stored) {
    begin(rows, started);
    return true;
  }
  const next = { ...stored };
  // The device stored the step without its words; now they come again.
  if (next.kind === "text" && next.canonicalOmitted && next.text === "") {
    next.status = "streaming";
    if (started.lastFanoutSeq !== undefined) next.lastFanoutSeq = started.lastFanoutSeq;
  }
  if (next.index === undefined && started.index !== undefined) next.index = started.index;
  if (next.startedAt === undefined && started.startedAt !== undefined) next.startedAt = started.startedAt;
  // A text that begins after others were taken back isn't one of them.
  if (next.visible === false && !isRepetition(stored, started.lastFanoutSeq)) delete next.visible;
  if (sameData(next, stored)) return false;
  replaceRow(rows, at, next);
  return true;
}

export function applyCompleted(rows: AppActivity[], { startRow, patch }: NonNullable<LiveBatch["completed"]>): boolean {
  if (!isStreamed(startRow)) return false;
  const at = findStreamed(rows, startRow, patch.lastFanoutSeq);
  const known = rows[at];
  const row = known ?? startRow;
  if (!isStreamed(row)) return false;
  if (known && row.status !== "streaming" && isRepetition(row, patch.lastFanoutSeq)) return false;
  const next: Streamed = reaching({ ...row, status: "done" }, patch.lastFanoutSeq);
  if (patch.text !== undefined) next.text = patch.text;
  Object.assign(next, endOf(row.startedAt, patch.finishedAt));
  if (next.kind === "text") next.canonicalOmitted = patch.canonicalOmitted === true;
  if (known) replaceRow(rows, at, patch.text === undefined ? next : asLive(next));
  else begin(rows, next);
  return true;
}

export function applyDelta(rows: AppActivity[], delta: ActivityDelta, hostId: string): boolean {
  if (delta.kind === "text" && !delta.itemId) return false;
  const fresh = rowOfDelta(delta);
  const at = delta.itemId ? findStreamed(rows, fresh, delta.lastFanoutSeq) : openThinking(rows);
  const stored = rows[at];
  if (isStreamed(stored)) {
    if (stored.status !== "streaming" || isRepetition(stored, delta.lastFanoutSeq)) return false;
    const next = reaching({ ...stored, text: stored.text + delta.text }, delta.lastFanoutSeq);
    if (next.index === undefined && delta.index !== undefined) next.index = delta.index;
    // A text that goes on wasn't taken back.
    if (next.visible === false) delete next.visible;
    replaceRow(rows, at, asLive(next));
    return true;
  }
  if (!delta.itemId && isRepeatedThinking(rows, delta)) return false;
  fresh.id = `think-${hostId}-${rows.length}`;
  fresh.id = activityIdentity(fresh);
  begin(rows, fresh);
  return true;
}

/** A thought may be stored without the item that it has live: then its row is the one that has come as far, or is open. */
function findStreamed(rows: readonly AppActivity[], row: AppActivity, fanoutSeq: number | undefined): number {
  const at = findRow(rows, row);
  if (at >= 0 || row.kind !== "thinking") return at;
  const isUnnamed = (other: AppActivity): other is ThinkingActivity => other.kind === "thinking" && !other.itemId;
  const reached = rows.findIndex((other) => isUnnamed(other) && isRepetition(other, fanoutSeq));
  return reached >= 0 ? reached : rows.findLastIndex((other) => isUnnamed(other) && other.status === "streaming");
}

/** A text ends the thinking before it, as a tool does: what is thought afterwards stands behind it. */
function begin(rows: AppActivity[], row: AppActivity): void {
  if (row.kind === "text") endOpenThinking(rows, row);
  insertRow(rows, asLive(row));
}

/**
 * Some devices open and close their texts as items and name none in between: the words belong to the one that is open.
 * Undefined for words that an item has already taken in.
 */
export function withOpenItem(rows: readonly AppActivity[], delta: ActivityDelta): ActivityDelta | undefined {
  if (delta.kind !== "text" || delta.itemId) return delta;
  const texts = rows.filter((row): row is TextActivity => row.kind === "text" && row.itemId !== undefined);
  if (texts.some((row) => isRepetition(row, delta.lastFanoutSeq))) return undefined;
  const { itemId, turnId } = texts.findLast(({ status }) => status === "streaming") ?? {};
  return itemId === undefined ? delta : { ...delta, itemId, ...(turnId !== undefined && { turnId }) };
}

function rowOfDelta(delta: ActivityDelta): Streamed {
  const row: Streamed = { kind: delta.kind ?? "thinking", id: "", text: delta.text, status: "streaming" };
  if (delta.turnId !== undefined) row.turnId = delta.turnId;
  if (delta.itemId !== undefined) row.itemId = delta.itemId;
  if (delta.index !== undefined) row.index = delta.index;
  if (delta.startedAt !== undefined) row.startedAt = delta.startedAt;
  if (delta.lastFanoutSeq !== undefined) row.lastFanoutSeq = delta.lastFanoutSeq;
  return row;
}

/** Thinking without an item goes on in the last row, if that still thinks, or in a stretch that was stored half-way. */
function openThinking(rows: AppActivity[]): number {
  const isOpen = (row: AppActivity | undefined) => row?.kind === "thinking" && row.status === "streaming";
  return isOpen(rows.at(-1)) ? rows.length - 1 : rows.findLastIndex((row) => isOpen(row) && !row.itemId);
}

/** Without an item no frame ends a stretch of thinking; what comes after it does. */
export function endOpenThinking(rows: AppActivity[], next: { lastFanoutSeq?: number; startedAt?: number }): boolean {
  const last = rows[openThinking(rows)];
  if (!last || last.itemId || isRepetition(last, next.lastFanoutSeq)) return false;
  return applySeal(rows, next.startedAt === undefined ? {} : { at: next.startedAt });
}

/** An earlier stretch of thinking comes again after the tools that followed it. */
function isRepeatedThinking(rows: AppActivity[], delta: ActivityDelta): boolean {
  return rows.some((row) => row.kind === "thinking" && isRepetition(row, delta.lastFanoutSeq));
}

/** The only way back to a running state. */
export function applyReopen(rows: AppActivity[], identities: readonly string[]): boolean {
  let changed = false;
  for (const [at, row] of rows.entries()) {
    if (!identities.includes(activityIdentity(row))) continue;
    if (row.kind === "tool" && row.tool.status !== "running") {
      const { finishedAt: _, durationMs: __, ...tool } = row.tool;
      rows[at] = { ...row, tool: { ...tool, status: "running" } };
    } else if (isStreamed(row) && row.status !== "streaming") {
      const { finishedAt: _, durationMs: __, ...open } = row;
      rows[at] = { ...open, status: "streaming" };
    } else continue;
    changed = true;
  }
  return changed;
}

export function applySeal(rows: AppActivity[], seal: NonNullable<LiveBatch["seal"]>): boolean {
  let changed = false;
  for (const [at, row] of rows.entries()) {
    if (isStreamed(row) && row.status === "streaming" && (row.kind === "thinking" || seal.text)) {
      rows[at] = { ...row, status: seal.aborted ? "aborted" : "done", ...endOf(row.startedAt, seal.at) };
    } else if (seal.tools && row.kind === "tool" && row.tool.status === "running") {
      const status = seal.aborted ? "error" : "success";
      rows[at] = { ...row, tool: { ...row.tool, status, ...endOf(row.tool.startedAt, seal.at) } };
    } else continue;
    changed = true;
  }
  return changed;
}

/** The end of a step and how long it took, never less than nothing. */
export function endOf(startedAt: number | undefined, finishedAt: number | undefined): StepEnd {
  if (finishedAt === undefined) return {};
  if (startedAt === undefined || !Number.isFinite(startedAt)) return { finishedAt };
  return { finishedAt, durationMs: Math.max(0, finishedAt - startedAt) };
}
type StepEnd = { finishedAt?: number; durationMs?: number };

/** What the turn had said is taken back: finished texts leave the screen, the open one begins again. */
export function applyWithdrawal(rows: AppActivity[], fanoutSeq: number | undefined): boolean {
  let changed = false;
  for (const [at, row] of rows.entries()) {
    if (row.kind !== "text" || row.visible === false || isRepetition(row, fanoutSeq)) continue;
    const next: TextActivity = row.status === "streaming" ? { ...row, text: "" } : { ...row, visible: false };
    rows[at] = asLive(reaching(next, fanoutSeq));
    changed = true;
  }
  return changed;
}
