import type { Message } from "#src/utils/chat/timeline/records.ts";

/**
 * The name of a visible section of a turn. Steers split a turn into sections whose live and stored ids differ; the
 * name depends on their order only, so what was opened stays open when history takes the place of the live rows.
 */
export function chatDisclosureTurnKey(message: Pick<Message, "id" | "turnId">): string {
  if (!message.turnId) return message.id;
  const live = /(?:-steer-\d+)*$/.exec(message.id)![0];
  const stored = /-steer-cont-(\d+)$/.exec(message.id.slice(0, message.id.length - live.length));
  const ordinal = Number(stored?.[1] ?? 0) + (live.match(/-steer-/g)?.length ?? 0);
  return ordinal > 0 ? JSON.stringify([message.turnId, "steer-cont", String(ordinal)]) : message.turnId;
}
