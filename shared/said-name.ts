import { plainAnswer } from "./plain-answer.ts";

/** What people say around a name, and around nothing else, in the languages of the interface. */
const NAMED: readonly RegExp[] = [
  /^(?:你可以|請|请)?(?:叫|称呼|稱呼)我\s*/,
  /^我叫\s*/,
  /^(?:you can |just |please )?call me\s+/i,
  /^my name(?:['’]s| is)\s+/i,
  /^(?:my friends|people|everyone|everybody) (?:calls? me|says?)\s+/i,
  /^(?:ich hei(?:ß|ss)e|nenn mich|mein name ist)\s+/i,
  /^¡?(?:me llamo|ll[aá]mame|mi nombre es)\s+/i,
  /^(?:je m['’]appelle|appel(?:le|ez)-moi|mon nom est)\s+/i,
  /^(?:mi chiamo|chiamami|il mio nome è)\s+/i,
  /^(?:私|わたし|僕)の名前は\s*/,
  /(?:(?:と|って)呼んで(?:ください|ね)?|といいます|と申します)$/,
  /^제 이름은\s*/,
  /이?라고 (?:불러 ?(?:주세요|줘요?)|해요|합니다)$/,
];
/** The same words tell what somebody does or how they are. */
const ALSO_NAMED: readonly RegExp[] = [
  /^我是\s*/,
  /^i(?: a|['’])m\s+/i,
  /^(?:(?:it|that)['’]s|just)\s+/i,
  /^ich bin\s+(?:(?:der|die)\s+)?/i,
  /^¡?soy\s+/i,
  /^(?:je suis|moi,? c['’]est)\s+/i,
  /^(?:io )?sono\s+/i,
  /^(?:私|わたし|僕)は\s*/,
  /です$/,
  /^저는\s*/,
  /(?:이에요|예요|입니다)$/,
];
/** What they say before the name that they give to their assistant. */
const GIVEN =
  /^(?:(?:我想|我|那)?(?:以后|以後)?(?:叫|称呼|稱呼)你\s*|[你就]叫\s*|i(?:['’]ll| will) call you\s+|your name is\s+|(?:ich nenne dich|du hei(?:ß|ss)t|te llamaré|je (?:t['’]|vous )appellerai|ti chiamerò)\s+)/i;
/** "I’m Anne" is a name, "I’m tired" isn't. */
const PROPER = /^(?:[Ii](?: a|['’])m|[Jj]e suis|[Ss]oy|(?:[Ii]o )?[Ss]ono)\s+\p{Lu}[\p{L}\p{M}'’-]*$/u;
/** Where somebody goes on to something else. */
const BREAKS =
  /[,，、;；!！?？。\n]+|(?<=\p{L}{3})\.(?=\s)|\s(?=(?:and you|und du|et (?:toi|vous)|y t[uú]|e tu)(?!\p{L}))/iu;

const bare = (text: string) =>
  text
    .trim()
    .replace(/(?<![。！!，,.\s])[。！!，,.\s]+$/, "")
    .trim();

export const withoutIntroduction = (answer: string): string =>
  [...NAMED, ...ALSO_NAMED].reduce((left, around) => left.replace(around, ""), bare(answer)).trim();

export const withoutNaming = (answer: string): string => answer.replace(GIVEN, "");

const OTHER_CHARACTERS = /[我你您叫称稱想还是還或者觉得覺吗嗎吧呢？?]|什[么麼]/;
const OTHER_WORDS =
  /(?<![\p{L}\p{M}])(?:i|you|me|my|your|call|name|or|maybe|please|want|like|not?|nicht|keine?|pas)(?![\p{L}\p{M}])/iu;

export const couldBeName = (text: string): boolean =>
  /^[\p{L}\p{M}\p{N}][\p{L}\p{M}\p{N}.'’·\s-]*$/u.test(text) &&
  text.split(/\s+/).length <= 3 &&
  !OTHER_CHARACTERS.test(text) &&
  !OTHER_WORDS.test(text) &&
  !plainAnswer(text);

/** The name with which somebody introduces themselves, whatever else they say. Of two names neither counts. */
export function introducedName(answer: string, wasAsked: boolean): string | undefined {
  const names = answer
    .split(BREAKS)
    .map(bare)
    .filter((part) => [PROPER, ...NAMED, ...(wasAsked ? ALSO_NAMED : [])].some((around) => around.test(part)))
    .map((part) => withoutIntroduction(part).replace(/吧$/, ""))
    .filter(couldBeName);
  return new Set(names).size === 1 ? names[0] : undefined;
}

/** The name that somebody gives to their assistant without having been asked. */
export function givenName(answer: string): string | undefined {
  const said = bare(answer);
  const name = withoutNaming(said).replace(/吧$/, "").trim();
  return withoutNaming(said) !== said && couldBeName(name) ? name : undefined;
}
