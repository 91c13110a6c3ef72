/** What people say around their name when somebody asks for it, in the languages of the interface. */
const AROUND_OWN_NAME: readonly RegExp[] = [
  /^(?:你可以|請|请)?(?:叫|称呼|稱呼)我\s*/,
  /^我[是叫]\s*/,
  /^(?:you can )?call me\s+/i,
  /^i(?: a|['’])m\s+/i,
  /^(?:ich (?:bin|hei(?:ß|ss)e)|nenn mich|mein name ist)\s+/i,
  /^¡?(?:soy|me llamo|ll[aá]mame|mi nombre es)\s+/i,
  /^(?:je suis|je m['’]appelle|appelez-moi|mon nom est)\s+/i,
  /^(?:io sono|sono|mi chiamo|chiamami|il mio nome è)\s+/i,
  /^(?:私|わたし|僕)(?:の名前)?は\s*/,
  /(?:(?:と呼んで(?:ください)?|といいます|と申します|です)[。！]?)$/,
  /^(?:저는|제 이름은)\s*/,
  /(?:(?:이?라고 (?:불러 ?(?:주세요|줘요?)|해요|합니다)|이에요|예요|입니다)[.!]?)$/,
  /[。！!，,.\s]+$/,
];

export const withoutIntroduction = (answer: string): string =>
  AROUND_OWN_NAME.reduce((left, around) => left.replace(around, ""), answer.trim()).trim();
