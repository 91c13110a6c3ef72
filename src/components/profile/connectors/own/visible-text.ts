/** A piece of a text as it stands, or a sign for a character that nobody would see or take for another. */
export type VisiblePart = { text: string } | { sign: string };

const NAMES: Record<string, string> = {
  "\t": "tab",
  "\n": "new line",
  "\r": "return",
  "\u00a0": "wide space",
  "": "empty",
};
/** Whatever has no look of its own, turns the text round, or isn't the space of a keyboard. */
const UNSEEN =
  /[\p{Cc}\p{Cf}\p{Cn}\p{Co}\p{Cs}\p{Zl}\p{Zp}\p{Mn}\u00a0\u115f\u1160\u1680\u2000-\u200a\u202f\u205f\u2800\u3000\u3164\uffa0]/u;
/** Letters of other alphabets that look like Latin ones. */
const ALIKE = /[\u0391-\u03c9\u0400-\u052f\u0531-\u0587\u13a0-\u13ff\u{1d400}-\u{1d7ff}\uff01-\uff5e]/u;
const LATIN_LOOKS = /^[аеорсухіјѕԁһӏԛԝвкмнтгпАВЕКМНОРСТУХІЈЅαοντυκιρΑΒΕΖΗΙΚΜΝΟΡΤΥΧ]+$/u;

const codeOf = (character: string) =>
  NAMES[character] ?? `U+${(character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, "0")}`;

/** A word that mixes alphabets, or could be read as a Latin one, is meant to be taken for another. */
function isMasked(word: string): boolean {
  const letters = Array.from(word).filter((one) => /\p{L}/u.test(one));
  const foreign = letters.filter((one) => ALIKE.test(one));
  return foreign.length > 0 && (foreign.length < letters.length || LATIN_LOOKS.test(foreign.join("")));
}

/** The whole text, with nothing in it that can't be seen for what it is. */
export function visibleParts(text: string): VisiblePart[] {
  if (!text) return [{ sign: codeOf("") }];
  const parts: VisiblePart[] = [];
  const add = (character: string) => {
    const last = parts.at(-1);
    if (last && "text" in last) last.text += character;
    else parts.push({ text: character });
  };
  for (const word of text.split(/(?<=[^\p{L}\p{N}_])|(?=[^\p{L}\p{N}_])/u)) {
    const masked = isMasked(word);
    for (const character of word) {
      if (UNSEEN.test(character) || (masked && ALIKE.test(character))) parts.push({ sign: codeOf(character) });
      else add(character);
    }
  }
  // Blanks at the ends are as good as unseen.
  const [first, last] = [parts[0], parts.at(-1)];
  if (first && "text" in first && first.text.startsWith(" ")) parts.unshift({ sign: "space" });
  if (last && "text" in last && last.text.endsWith(" ")) parts.push({ sign: "space" });
  return parts;
}
