/** Names a folder, too, so nothing may be in it that a file system reads in another way. */
const VERSION = /^\d{1,9}\.\d{1,9}\.\d{1,9}(?:[-+][A-Za-z0-9.+-]+)?$/;

export const isSafeVersion = (version: string): boolean =>
  version.length <= 64 && VERSION.test(version) && !/\.(tmp)?$/i.test(version);

/** -1, 0 or 1 by the rules of semantic versions. What stands behind "+" doesn't count. */
export function compareSemver(a: string, b: string): number {
  const [left, right] = [partsOf(a), partsOf(b)];
  for (const at of [0, 1, 2]) {
    const difference = Math.sign((left.numbers[at] ?? 0) - (right.numbers[at] ?? 0));
    if (difference) return difference;
  }
  // A version comes after its own previews.
  if (!left.preview || !right.preview) return Math.sign(Number(!left.preview) - Number(!right.preview));
  const [words, others] = [left.preview.split("."), right.preview.split(".")];
  for (let at = 0; at < Math.min(words.length, others.length); at++) {
    const difference = compareWords(words[at] ?? "", others[at] ?? "");
    if (difference) return difference;
  }
  return Math.sign(words.length - others.length);
}

/** Like `compareSemver`; builds of one version follow each other by their number. */
export function compareRendererVersions(a: string, b: string): number {
  const difference = compareSemver(a, b);
  if (difference || a === b) return difference;
  return Math.sign((buildSequence(a) ?? -1) - (buildSequence(b) ?? -1));
}

/** The last number behind "+", as in "1.4.0+build.27". */
function buildSequence(version: string): number | undefined {
  const number = /\+(?:.*[^\d])?(\d+)$/.exec(version)?.[1];
  return number === undefined ? undefined : Number(number);
}

function partsOf(version: string): { numbers: number[]; preview: string } {
  const [plain = ""] = version.split("+");
  const dash = plain.indexOf("-");
  const numbers = (dash < 0 ? plain : plain.slice(0, dash)).split(".").map(Number);
  return { numbers, preview: dash < 0 ? "" : plain.slice(dash + 1) };
}

function compareWords(a: string, b: string): number {
  const [isNumber, otherIsNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  if (isNumber && otherIsNumber) return Math.sign(Number(a) - Number(b));
  if (isNumber !== otherIsNumber) return isNumber ? -1 : 1;
  return a < b ? -1 : Number(a > b);
}
