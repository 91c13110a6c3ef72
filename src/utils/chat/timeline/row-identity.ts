import type { AppActivity } from "./records.ts";

export type SameRowOptions = {
  /** Of two tools, one with and one without an item id are two. */
  strictItemIdentity?: boolean;
};

/** The keys by which a row can be recognised, strongest first. Live rows lack the stored id, stored rows have it. */
export function activityAliasKeys(row: AppActivity): string[] {
  const keys: string[] = [];
  const turn = row.turnId ?? "";
  if (row.activityId !== undefined) keys.push(`activity:${row.activityId}`);
  if (row.kind === "steer") {
    if (row.steerId) keys.push(`steer:${turn}:${row.steerId}`);
  } else if (row.kind === "context_compaction") {
    if (turn) keys.push(`context-compaction:${turn}`);
  } else if (row.itemId) {
    keys.push(
      row.kind === "thinking" ? `reasoning:${turn}:thinking:${row.itemId}` : `item:${turn}:${row.kind}:${row.itemId}`,
    );
  }
  if (row.kind === "tool" && row.callId) keys.push(`tool:${row.callId}`);
  if (keys.length === 0) keys.push(row.id);
  return keys;
}

export function activityIdentity(row: AppActivity): string {
  return activityAliasKeys(row)[0] as string;
}

/** A stronger identity that differs separates two rows, even when a weaker one is the same. */
export function sameActivityRow(a: AppActivity, b: AppActivity, options?: SameRowOptions): boolean {
  if (a.kind !== b.kind) return false;
  const sameTurn = (a.turnId ?? "") === (b.turnId ?? "");
  if (a.activityId !== undefined && b.activityId !== undefined && a.activityId !== b.activityId) return false;
  if (a.itemId && b.itemId && (a.itemId !== b.itemId || !sameTurn)) return false;
  if (a.kind === "steer" && b.kind === "steer" && a.steerId && b.steerId && a.steerId !== b.steerId) return false;
  if (a.kind === "tool" && b.kind === "tool") {
    if (a.callId && b.callId && a.callId !== b.callId) return false;
    if (options?.strictItemIdentity && Boolean(a.itemId) !== Boolean(b.itemId)) return false;
  }
  return shareAliasKey(a, b, sameTurn);
}

/** Compares fields instead of key texts: a turn can hold hundreds of rows, and each flush looks for one of them. */
function shareAliasKey(a: AppActivity, b: AppActivity, sameTurn: boolean): boolean {
  if (a.activityId !== undefined && a.activityId === b.activityId) return true;
  if (a.kind === "steer" && b.kind === "steer") {
    if (a.steerId && b.steerId) return sameTurn;
  } else if (a.kind === "context_compaction") {
    // Its frames and its stored row may each name another place.
    if (a.turnId && b.turnId) return sameTurn;
  } else if (a.itemId && b.itemId) return true;
  if (a.kind === "tool" && b.kind === "tool" && a.callId && b.callId) return true;
  if (hasAliasOfItsOwn(a) && hasAliasOfItsOwn(b)) return false;
  const keys = activityAliasKeys(b);
  return activityAliasKeys(a).some((key) => keys.includes(key));
}

function hasAliasOfItsOwn(row: AppActivity): boolean {
  if (row.activityId !== undefined) return true;
  if (row.kind === "steer") return Boolean(row.steerId);
  if (row.kind === "context_compaction") return Boolean(row.turnId);
  return Boolean(row.itemId) || (row.kind === "tool" && Boolean(row.callId));
}
