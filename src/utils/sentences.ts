/** Sentences in a row. Chinese and Japanese ones end with a full stop that has its own room. */
export const inOneText = (...sentences: (string | false | undefined)[]): string =>
  sentences
    .filter(Boolean)
    .join(" ")
    .replaceAll(/(?<=[。！？]) /g, "");
