/** The texts of the shell's own dialogs, which stand before any page of the application. */
export type InLanguages<Texts> = { en: Texts; Hans: Texts; Hant: Texts };

export function textsFor<Texts>(locale: string, { en, ...chinese }: InLanguages<Texts>): Texts {
  const { language, script } = new Intl.Locale(locale).maximize();
  if (language !== "zh") return en;
  return script === "Hant" ? chinese.Hant : chinese.Hans;
}
