/** Longer pieces of speech are refused. */
export const MAX_SPEECH_BYTES = 1024;
const SAFE_BYTES = 600;
const ENDS = /(?<=[。！？!?；;\n])/u;

const bytesOf = (text: string): number => new TextEncoder().encode(text).length;
/** What isn't a word or a pause isn't said. */
const normalized = (text: string): string =>
  text
    .replace(/\p{Extended_Pictographic}|\u200D|\uFE0F|[*#`_~]/gu, "")
    .replace(/\s+/g, " ")
    .trim();
const canBeSaid = (text: string) => /[\p{L}\p{N}]/u.test(text);

export function splitOnboardingTtsInput(text: string): string[] {
  const words = normalized(text);
  if (!canBeSaid(words)) return [];
  if (bytesOf(words) <= SAFE_BYTES) return [words];
  const pieces: string[] = [];
  let piece = "";
  for (const character of words) {
    if (bytesOf(piece + character) > SAFE_BYTES) {
      pieces.push(piece);
      piece = "";
    }
    piece += character;
  }
  return [...pieces, piece].map((one) => one.trim()).filter(Boolean);
}

/** The sentences that are whole, and how much of the text they take. A final text has only whole ones. */
export function projectOnboardingSpeechSegments(
  text: string,
  final: boolean,
): { segments: string[]; consumedChars: number } {
  const sentences = text.split(ENDS);
  if (!final && !/[。！？!?；;\n]$/u.test(text)) sentences.pop();
  return {
    segments: sentences.flatMap(splitOnboardingTtsInput),
    consumedChars: sentences.reduce((sum, { length }) => sum + length, 0),
  };
}
