const segmenter = new Intl.Segmenter(undefined, { granularity: "grapheme" });

/** The longest beginning of whole characters, as people see them, whose sizes stay within the limit. */
export function cutBetweenClusters(text: string, limit: number, sizeOf: (cluster: string) => number): string {
  let size = 0;
  for (const { segment, index } of segmenter.segment(text)) {
    size += sizeOf(segment);
    if (size > limit) return text.slice(0, index);
  }
  return text;
}
