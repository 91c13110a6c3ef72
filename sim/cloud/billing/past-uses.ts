const DAY = 86_400;
const DAYS = 400;

/** The same numbers for the same day, whenever it is asked. */
function numbersOf(day: number): () => number {
  let state = (day * 2_654_435_761) >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** What somebody used in more than a year before: up to four times a day, and nothing while they were away. */
export function pastUses(until: number): { at: number; milli: number }[] {
  const today = Math.floor(until / DAY);
  return Array.from({ length: DAYS }, (_, back) => today - DAYS + 1 + back).flatMap((day) => {
    const next = numbersOf(day);
    if (day % 170 < 14) return [];
    return Array.from({ length: Math.floor(next() * 5) }, () => ({
      at: day * DAY + Math.floor(next() * DAY),
      milli: 400 + Math.floor(next() ** 2 * 28_000),
    }))
      .filter(({ at }) => at < until)
      .toSorted((one, other) => one.at - other.at);
  });
}
