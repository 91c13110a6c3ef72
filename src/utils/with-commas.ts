import { uiLocale } from "#src/i18n/index.ts";

const COMMAS: Record<string, { facts: string; names: string }> = {
  zh: { facts: "，", names: "、" },
  ja: { facts: "、", names: "、" },
};

/** Short facts as "3 files, 4 MB", or names as "Chat, Mail", with the sign that the language has for it. */
export const withCommas = (parts: readonly string[], of: "facts" | "names" = "facts"): string =>
  parts.join(COMMAS[uiLocale().slice(0, 2)]?.[of] ?? ", ");
