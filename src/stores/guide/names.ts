/** What older devices are told about the names, in the words that they keep. These texts reach them and must stay. */
const USER_NAME_PREFIX = "User name: ";
const ASSISTANT_NAME_PREFIX = "Assistant name: ";
const DEFERRED_USER_NAME = "User name deferred";
const LONGEST_NAME = 24;
const MOST_FACTS = 8;

export type GuideNames = { userName?: string; assistantName?: string; isUserNameDeferred?: boolean };
type Context = Readonly<Record<"confirmedFacts" | "connectorEvidence" | "inferences" | "openQuestions", unknown>>;

/** Whole characters only: a device refuses half an emoji. */
const cut = (name: string) => Array.from(name.replace(/\s+/g, " ").trim()).slice(0, LONGEST_NAME).join("");
const textsIn = (given: unknown): string[] =>
  Array.isArray(given) ? given.filter((one): one is string => typeof one === "string") : [];

export function namesIn(context: Context): GuideNames {
  const facts = textsIn(context.confirmedFacts);
  const after = (prefix: string) => cut(facts.findLast((fact) => fact.startsWith(prefix))?.slice(prefix.length) ?? "");
  const [userName, assistantName] = [after(USER_NAME_PREFIX), after(ASSISTANT_NAME_PREFIX)];
  const isDeferred = !userName && textsIn(context.openQuestions).includes(DEFERRED_USER_NAME);
  return {
    ...(userName && { userName }),
    ...(assistantName && { assistantName }),
    ...(isDeferred && { isUserNameDeferred: true }),
  };
}

/** The context as it then stands, with the names as its last facts. */
export function withNames(context: Context, { userName, assistantName, isUserNameDeferred }: GuideNames): Context {
  const names = [
    ...(userName ? [USER_NAME_PREFIX + cut(userName)] : []),
    ...(assistantName ? [ASSISTANT_NAME_PREFIX + cut(assistantName)] : []),
  ];
  const others = textsIn(context.confirmedFacts).filter(
    (fact) => !fact.startsWith(USER_NAME_PREFIX) && !fact.startsWith(ASSISTANT_NAME_PREFIX),
  );
  const open = textsIn(context.openQuestions).filter((question) => question !== DEFERRED_USER_NAME);
  return {
    ...context,
    confirmedFacts: [...others.slice(names.length - MOST_FACTS), ...names],
    openQuestions: isUserNameDeferred ? [...open.slice(1 - MOST_FACTS), DEFERRED_USER_NAME] : open,
  };
}

/** What an agent is called, as far as the device can take it for a name. */
export const assistantNameFrom = (name: string): string | undefined =>
  Array.from(name).length <= LONGEST_NAME ? name : undefined;

/** Many accounts go by an address or a number. Nobody wants to be called that. */
export function nicknameFrom(name: string | undefined): string | undefined {
  const nickname = name?.trim() ?? "";
  return nickname && Array.from(nickname).length <= 12 && !/@|\d{4}/.test(nickname) ? nickname : undefined;
}
