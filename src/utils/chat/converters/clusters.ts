import { charactersOf } from "#src/utils/characters.ts";

/** The longest beginning of whole characters, as people see them, whose sizes stay within the limit. */
export function cutBetweenClusters(text: string, limit: number, sizeOf: (part: string) => number): string {
  if (sizeOf(text) <= limit) return text;
  let size = 0;
  for (const { segment, index } of charactersOf(text)) {
    size += sizeOf(segment);
    if (size > limit) return text.slice(0, index);
  }
  return text;
}
