import { isRecord } from "#shared/readers.ts";
import type en from "./locales/en/index.ts";

export type Namespace = keyof typeof en;
/** A file with texts. What the first screen says of a namespace has a file of its own: "chat.first". */
export type TextFile = Namespace | `${Namespace}.first`;

export const namespaceOf = (file: string): string => file.replace(/\.first$/, "");

const groupIn = (table: unknown, ...path: string[]): Record<string, unknown> => {
  const found = path.reduce((group, name) => (isRecord(group) ? group[name] : undefined), table);
  return isRecord(found) ? found : {};
};

/** Meeting texts are read in whole groups, so a language holds the English ones beneath its own. */
export function withEnglishMeetingFallback<Table extends { meeting: object }>(
  table: Table,
  english: { meeting: object },
): Table {
  const both = (...path: string[]) => ({ ...groupIn(english.meeting, ...path), ...groupIn(table.meeting, ...path) });
  return {
    ...table,
    meeting: {
      ...both(),
      reportSections: both("reportSections"),
      voiceLibrary: {
        ...both("voiceLibrary"),
        mode: both("voiceLibrary", "mode"),
      },
    },
  };
}
