import { cut } from "#shared/cut.ts";
import { isRecord } from "#shared/readers.ts";

/** What a device has written down of a meeting: texts that hold JSON. Any of them may be missing, damaged or cut off. */
export type MeetingTexts = {
  segments_json?: string;
  speaker_names?: string;
  transcript_text?: string;
  summary_overall?: string;
  summary_per_speaker_json?: string;
  report_json?: string | null | undefined;
};

export const LABEL_CHARS = 100;
export const MAX_SPEAKERS = 200;
const MOST_NAMES = 200;

/** At most so many characters of it; anything but a text reads as none. */
export function boundedText(value: unknown, most: number): string {
  return typeof value === "string" ? cut(value.trim(), most) : "";
}

/** The text up to its last whole value, with everything closed that was open there. */
function mended(text: string): string | undefined {
  const open: string[] = [];
  let end = 0;
  let closers = "";
  for (let at = 0; at < text.length; at++) {
    const mark = text[at];
    if (mark === '"') {
      // Marks within what somebody said are none.
      for (at++; at < text.length && text[at] !== '"'; at++) if (text[at] === "\\") at++;
      continue;
    }
    if (mark === "{" || mark === "[") open.push(mark === "{" ? "}" : "]");
    const isClosed = mark === "}" || mark === "]";
    if (isClosed && open.pop() !== mark) break;
    if (!isClosed && !(mark === "," && open.length === 1)) continue;
    end = isClosed ? at + 1 : at;
    closers = open.toReversed().join("");
  }
  return end > 0 ? text.slice(0, end) + closers : undefined;
}

/** What a text of JSON holds. Of one that was cut off, all that is whole. */
export function readCutJson(text: string): { value: unknown; isCut: boolean } {
  try {
    return { value: JSON.parse(text) as unknown, isCut: false };
  } catch {
    const whole = mended(text);
    try {
      return whole === undefined
        ? { value: undefined, isCut: false }
        : { value: JSON.parse(whole) as unknown, isCut: true };
    } catch {
      return { value: undefined, isCut: false };
    }
  }
}

export function jsonRecord(text: string | null | undefined): Record<string, unknown> | undefined {
  const { value } = readCutJson(text ?? "");
  return isRecord(value) ? value : undefined;
}

export function jsonList(text: string): { list: unknown[]; isCut: boolean } {
  const { value, isCut } = readCutJson(text);
  return Array.isArray(value) ? { list: value, isCut } : { list: [], isCut: false };
}

/** The names that the user gave, by label. */
export function parseMeetingSpeakerNames(text: string | undefined): Map<string, string> {
  const names = new Map<string, string>();
  for (const [key, value] of Object.entries(jsonRecord(text) ?? {}).slice(0, MOST_NAMES)) {
    const label = boundedText(key, LABEL_CHARS);
    const name = boundedText(value, LABEL_CHARS);
    if (label && name) names.set(label, name);
  }
  return names;
}

type Timed = { speaker: string; start: number };

/** The labels in the order in which they are first heard. Those that have no time come last. */
export function firstAppearanceSpeakerOrder(
  segments: readonly Timed[],
  others: readonly string[] = [],
  latestStart = Infinity,
): string[] {
  const heard = new Map<string, { start: number; at: number }>();
  const untimed: string[] = [];
  for (const [at, { speaker, start }] of segments.entries()) {
    const label = speaker.trim();
    if (!label) continue;
    if (!(Number.isFinite(start) && start >= 0)) untimed.push(label);
    else if (start <= latestStart && start < (heard.get(label)?.start ?? Infinity)) heard.set(label, { start, at });
  }
  // Of two that begin together, the first in the list comes first.
  const timed = [...heard].toSorted(([, a], [, b]) => a.start - b.start || a.at - b.at);
  const order = new Set([...timed.map(([label]) => label), ...untimed, ...others.map((label) => label.trim())]);
  order.delete("");
  return [...order].slice(0, MAX_SPEAKERS);
}

/** How a speaker without a name is called. */
export type NameOfNumber = (number: number) => string;
export const speakerNumber: NameOfNumber = (number) => `Speaker ${number}`;

/** What the screens call a speaker: the name that the user gave, or the number in the order of speaking. */
export function speakerNaming(names: ReadonlyMap<string, string>, order: readonly string[], nameless: NameOfNumber) {
  const numbers = new Map(order.map((label, at) => [label, at + 1]));
  return (label: string): string => {
    if (!label) return "";
    const number = numbers.get(label);
    return names.get(label) ?? (number === undefined ? label : nameless(number));
  };
}
