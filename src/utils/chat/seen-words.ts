/** Letters that no writing shows: those of tags, but for the flags of a country's parts, and marks of a variant in a row. */
const HIDDEN =
  /(\u{1f3f4}\u{e0067}\u{e0062}[\u{e0061}-\u{e007a}]{3}\u{e007f})|[\u{e0000}-\u{e007f}]+|[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]{2,}/gu;

/**
 * The user's text as they have seen it. What was pasted, or stood on a button, may hold words that only a machine reads,
 * and an agent would take them for the user's own.
 */
export const seenWords = (text: string): string => text.replace(HIDDEN, "$1");
