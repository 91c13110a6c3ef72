const NOWHERE_ALLOWED = /[\\/:*?"<>|\p{Cc}\p{Noncharacter_Code_Point}]/gu;
/** Names and endings to which a system gives a meaning of its own. */
const OF_THE_SYSTEM = /^(?=(?:con|prn|aux|nul|com\d|lpt\d|clock\$|desktop\.ini|thumbs\.db)(?:\.|$))/i;
const LINK_ENDING = /(?<=\.(?:lnk|local|scf|url))$/i;

/**
 * The browser asks nothing at all when one of the systems couldn't take the name that it shall offer, be it ".env"
 * or "What next?.txt". In its dialog the user can still write what this system takes.
 */
export const offeredName = (name: string): string =>
  name
    .replaceAll(/\p{Cf}/gu, "")
    .replaceAll(NOWHERE_ALLOWED, "_")
    .replace(/^(?=[.~\s]|$)/u, "_")
    .replace(/(?<=[.~\s])$/u, "_")
    .replace(OF_THE_SYSTEM, "_")
    .replace(LINK_ENDING, "_");
