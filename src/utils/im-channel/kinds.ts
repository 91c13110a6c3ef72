/** Other names of the same messengers. */
const ALIASES: Readonly<Record<string, string>> = { weixin: "wechat" };

const plainKind = (kind: string): string => {
  const word = kind.trim().toLowerCase();
  return (Object.hasOwn(ALIASES, word) && ALIASES[word]) || word;
};

/** Whether a device's words name one messenger. */
export const channelKindsMatch = (a: string, b: string): boolean => plainKind(a) === plainKind(b);
