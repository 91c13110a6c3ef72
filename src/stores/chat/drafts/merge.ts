import { cut } from "#shared/cut.ts";

const MAX_MERGED_DRAFT_CHARS = 100_000;

/** Late text meets what the user has typed since. Neither is lost, and when there is too much, what was typed stays. */
export function mergeDraftText(incoming: string, existing: string, append = false): string {
  if (!existing) return cut(incoming, MAX_MERGED_DRAFT_CHARS);
  const room = MAX_MERGED_DRAFT_CHARS - existing.length - 1;
  if (!incoming || incoming === existing || room <= 0) return existing;
  const kept = cut(incoming, room);
  return append ? `${existing}\n${kept}` : `${kept}\n${existing}`;
}

/** For texts that stand nowhere else any more: all of them, however long they are, but none twice. */
export const joinTexts = (texts: readonly string[]): string => [...new Set(texts)].filter(Boolean).join("\n");
