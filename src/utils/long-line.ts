/** A browser takes gigabytes to find out where a longer line breaks, if it has words of several scripts. */
const LONGEST_BROKEN = 24_000;

export const hasLongLine = (text: string): boolean =>
  text.length > LONGEST_BROKEN && text.split("\n").some((line) => line.length > LONGEST_BROKEN);
