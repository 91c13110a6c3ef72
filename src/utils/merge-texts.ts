/** More than this many comparisons would be felt; the rest of two such texts counts as different. */
const MOST_COMPARISONS = 4_000_000;

/** For each line of `from` where it stands in `to`, or -1: the longest row of lines that both have in the same order. */
function placesOf(from: readonly string[], to: readonly string[]): number[] {
  const places = from.map(() => -1);
  let start = 0;
  while (start < from.length && from[start] === to[start]) places[start] = start++;
  let [endFrom, endTo] = [from.length, to.length];
  while (endFrom > start && endTo > start && from[endFrom - 1] === to[endTo - 1]) places[--endFrom] = --endTo;

  const [rows, columns] = [endFrom - start, endTo - start];
  if (rows * columns > MOST_COMPARISONS) return places;
  // How many lines the ends from each pair of places on have in common.
  const common = Array.from({ length: rows + 1 }, () => new Uint32Array(columns + 1));
  for (let row = rows - 1; row >= 0; row--)
    for (let column = columns - 1; column >= 0; column--)
      common[row]![column] =
        from[start + row] === to[start + column]
          ? common[row + 1]![column + 1]! + 1
          : Math.max(common[row + 1]![column]!, common[row]![column + 1]!);
  for (let row = 0, column = 0; row < rows && column < columns;) {
    if (from[start + row] === to[start + column]) places[start + row++] = start + column++;
    else if (common[row + 1]![column]! >= common[row]![column + 1]!) row++;
    else column++;
  }
  return places;
}

const isSame = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((line, at) => line === other[at]);

function bothChanges(
  base: readonly string[],
  ours: readonly string[],
  theirs: readonly string[],
  onMeet: () => void,
): readonly string[] {
  if (isSame(base, ours)) return theirs;
  if (isSame(base, theirs)) return ours;
  // Both have written here: theirs adds what is new, for what was there before is what ours has changed.
  const added = theirs.filter((line) => !base.includes(line) && !ours.includes(line));
  const isOwn = (line: string) => !base.includes(line) && !theirs.includes(line);
  if (ours.some(isOwn) && added.some((line) => line.trim() !== "")) onMeet();
  return [...ours, ...added];
}

/**
 * A text with the changes of two who began with the same one and didn't know of each other. Where both have written at
 * the same place, the new words of both stay, and `onMeet` hears of it.
 */
export function mergeTexts(base: string, ours: string, theirs: string, onMeet = (): void => {}): string {
  const [before, our, their] = [base.split("\n"), ours.split("\n"), theirs.split("\n")] as const;
  const [inOurs, inTheirs] = [placesOf(before, our), placesOf(before, their)];
  const merged: string[] = [];
  let [from, fromOurs, fromTheirs] = [0, 0, 0];
  const takeUpTo = (to: number, toOurs: number, toTheirs: number) => {
    const parts = [before.slice(from, to), our.slice(fromOurs, toOurs), their.slice(fromTheirs, toTheirs)] as const;
    merged.push(...bothChanges(...parts, onMeet));
  };
  for (const [at, line] of before.entries()) {
    const [ourPlace = -1, theirPlace = -1] = [inOurs[at], inTheirs[at]];
    if (ourPlace < 0 || theirPlace < 0) continue;
    takeUpTo(at, ourPlace, theirPlace);
    merged.push(line);
    [from, fromOurs, fromTheirs] = [at + 1, ourPlace + 1, theirPlace + 1];
  }
  takeUpTo(before.length, our.length, their.length);
  return merged.join("\n");
}
