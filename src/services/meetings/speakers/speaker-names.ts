import { cut } from "#shared/cut.ts";
import { isRecord } from "#shared/readers.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";

/** As the device takes them. */
const [LABEL_CHARS, NAME_CHARS, MOST_CHARS] = [80, 50, 200_000];

export const speakerLabelOf = (label: string): string => cut(label.trim(), LABEL_CHARS);
export const speakerNameOf = (name: string): string => cut(name.trim(), NAME_CHARS);

/** Every name of the map as it is written. Undefined when it can't be read, or isn't whole. */
function wholeMap(text: string): Record<string, unknown> | undefined {
  if (!text.trim()) return {};
  if (text.length >= MOST_CHARS) return undefined;
  try {
    const map: unknown = JSON.parse(text);
    return isRecord(map) ? map : undefined;
  } catch {
    return undefined;
  }
}

export class UnreadableNamesError extends Error {
  constructor() {
    super("the meeting's names can't be read");
  }
}

/** The map with this one name changed, and all others as they were. */
export function meetingSpeakerNamesUpdate(text: string, label: string, name: string): string {
  const map = wholeMap(text);
  // Written anew, it would lack every name that this client couldn't read.
  if (!map) throw new UnreadableNamesError();
  const own = speakerLabelOf(label);
  const others = Object.entries(map).filter(([key]) => speakerLabelOf(key) !== own);
  // The first names are those that everybody reads.
  return JSON.stringify(Object.fromEntries([[own, speakerNameOf(name)], ...others]));
}

export function speakerNameIn({ speaker_names }: Pick<Meeting, "speaker_names">, label: string): string | undefined {
  const own = speakerLabelOf(label);
  const found = Object.entries(wholeMap(speaker_names) ?? {}).findLast(([key]) => speakerLabelOf(key) === own)?.[1];
  return typeof found === "string" ? speakerNameOf(found) || undefined : undefined;
}
