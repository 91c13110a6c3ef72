/** Characters of scripts without blanks, and the marks between them. A line may end at each. */
const ALONE =
  /[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303F\u30FB\u30FC\uFF00-\uFFEF]/u;
/** Marks that belong to the character before them, and to the one behind them. */
const CLOSES = /[、。，．・：；！？ー）］｝〉》」』】〕”’…]/;
const OPENS = /[（［｛〈《「『【〔“‘]/;

const mayEnd = (before: string, next: string): boolean =>
  !CLOSES.test(next) && !OPENS.test(before) && (ALONE.test(before) || ALONE.test(next));

/** The lines of a text that is so wide at most. Words stay whole, unless one alone is wider. */
export function* linesOf(text: string, maxWidth: number, widthOf: (text: string) => number): Iterable<string> {
  for (const paragraph of text.split("\n")) {
    let line = "";
    let width = 0;
    for (const character of paragraph) {
      const own = widthOf(character);
      // A blank at the end of a line takes no room.
      if (line && character !== " " && width + own > maxWidth) {
        let end = line.length;
        while (end > 0 && !mayEnd(line[end - 1] ?? "", line[end] ?? character)) end--;
        if (end === 0) end = line.length;
        yield line.slice(0, end).trimEnd();
        line = line.slice(end);
        width = line ? widthOf(line) : 0;
      }
      line += character;
      width += own;
    }
    yield line;
  }
}
