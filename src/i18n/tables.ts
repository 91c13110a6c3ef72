import { isRecord } from "#shared/readers.ts";
import en from "./locales/en/index.ts";

export type Namespace = keyof typeof en;
export const translationNamespaces = Object.keys(en) as Namespace[];

/** All texts of one language. */
export type LanguageTable = Record<Namespace, object>;

/** A language that has some texts so far; the others show in English. */
export const partlyTranslated = (written: Partial<LanguageTable>): LanguageTable =>
  Object.fromEntries(translationNamespaces.map((name) => [name, written[name] ?? {}])) as LanguageTable;

const groupIn = (table: unknown, ...path: string[]): Record<string, unknown> => {
  const found = path.reduce((group, name) => (isRecord(group) ? group[name] : undefined), table);
  return isRecord(found) ? found : {};
};

/** Meeting texts are read in whole groups, so a language holds the English ones beneath its own. */
export function withEnglishMeetingFallback(
  table: LanguageTable,
  english: Pick<LanguageTable, "meeting"> = en,
): LanguageTable {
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
