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
  if (typeof value !== "string") return "";
  const trimmed = value.trim();
  if (trimmed.length <= most) return trimmed;
  // Half a character would be drawn as a question mark.
  return trimmed.slice(0, most).replace(/[\uD800-\uDBFF]$/, "");
}

export function jsonRecord(text: string | null | undefined): Record<string, unknown> | undefined {
  if (!text) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** How often a text that was cut off is tried at an earlier end. */
const MOST_ENDS = 40;

/** The elements of a list. Of one that was cut off, all that are whole. */
export function jsonList(text: string): { list: unknown[]; isCut: boolean } {
  try {
    const value: unknown = JSON.parse(text);
    return { list: Array.isArray(value) ? value : [], isCut: false };
  } catch {
    if (!text.trimStart().startsWith("[")) return { list: [], isCut: false };
  }
  let end = text.length;
  for (let tries = 0; tries < MOST_ENDS; tries++) {
    end = text.lastIndexOf("}", end - 1);
    if (end < 0) break;
    try {
      return { list: JSON.parse(`${text.slice(0, end + 1)}]`) as unknown[], isCut: true };
    } catch {
      // That one stands within what somebody said.
    }
  }
  return { list: [], isCut: false };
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
