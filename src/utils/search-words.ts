/** A text as searches compare it: "muller" finds "Müller", "STRASSE" finds "Straße", and "abc" finds "ＡＢＣ". */
export const searchable = (text: string): string =>
  text
    .normalize("NFKD")
    .replace(/[\u0300-\u036f\p{Cf}]/gu, "")
    .replaceAll("’", "'")
    // Small letters have more spellings: "ß", "ı" and the "ς" at the end of a word.
    .toUpperCase()
    .normalize("NFC")
    .replace(/\s+/g, " ")
    .trim();

/** Tells whether each word of a search stands somewhere in these texts. */
export function searchFor(query: string): (...texts: readonly string[]) => boolean {
  const words = searchable(query).split(" ").filter(Boolean);
  return (...texts) => {
    const shown = words.length > 0 ? searchable(texts.join("\n")) : "";
    return words.every((word) => shown.includes(word));
  };
}
