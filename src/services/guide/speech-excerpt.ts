const LONGEST = 200;
/** A sentence that ends earlier says too little. */
const SHORTEST_END = 20;

/** What is read out of a line: all of it, or its first sentences. The rest stands on the screen. */
export function guideSpeechExcerpt(text: string): string {
  const line = text.trim();
  const characters = Array.from(line);
  if (characters.length <= LONGEST) return line;
  const head = characters.slice(0, LONGEST).join("");
  // A point within a word or a number ends nothing, and the character behind the head tells it there.
  const seen = head + (characters[LONGEST] ?? "");
  const end = Array.from(seen.matchAll(/[。？！]|[.?!](?=\s)/gu), ({ index }) => index).findLast(
    (index) => index < head.length,
  );
  return end !== undefined && end > SHORTEST_END ? head.slice(0, end + 1) : head;
}
