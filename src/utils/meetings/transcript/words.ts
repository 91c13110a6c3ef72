/** A part of what was said. Spaces and marks between words take no time. */
export type TranscriptWord = { text: string; isWord: boolean };

let segmenter: Intl.Segmenter | undefined;

/** Chinese has no spaces between its words, and its rules do for other languages, too. */
export function segmentTranscriptWords(text: string): TranscriptWord[] {
  if (typeof Intl.Segmenter !== "function")
    return Array.from(text, (character) => ({ text: character, isWord: character.trim() !== "" }));
  segmenter ??= new Intl.Segmenter("zh", { granularity: "word" });
  return Array.from(segmenter.segment(text), ({ segment, isWordLike }) => ({
    text: segment,
    isWord: isWordLike ?? false,
  }));
}

/** Which of the words is being said, or -1. Long words take longer. */
export function meetingTranscriptWordIndex(
  text: string,
  start: number,
  end: number,
  time: number,
  words: readonly TranscriptWord[] = segmentTranscriptWords(text),
): number {
  if (!(end > start) || !(time >= start && time < end)) return -1;
  const length = words.reduce((sum, word) => sum + (word.isWord ? word.text.length : 0), 0);
  const said = ((time - start) / (end - start)) * length;
  let passed = 0;
  let last = -1;
  for (const [at, word] of words.entries()) {
    if (!word.isWord) continue;
    passed += word.text.length;
    last = at;
    if (passed > said) return at;
  }
  return last;
}
