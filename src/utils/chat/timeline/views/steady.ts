import type { Message } from "../records.ts";

/** What changes in a turn and in its rows with each word that comes in. */
const WORDS: ReadonlySet<string> = new Set(["text", "streamingContent"]);
const REACH: ReadonlySet<string> = new Set(["lastFanoutSeq", "streamingFanoutSeq", "textBodyAuthority"]);

const isWritten = (text: unknown) => typeof text === "string" && text.trim() !== "";

function hasOnlyGrown(earlier: object, now: object): boolean {
  const [before, after] = [earlier, now] as [Record<string, unknown>, Record<string, unknown>];
  const fields = Object.keys(after);
  return (
    fields.length === Object.keys(before).length &&
    fields.every((field) => {
      if (before[field] === after[field] || REACH.has(field)) return true;
      if (WORDS.has(field)) return isWritten(before[field]) && isWritten(after[field]);
      return field === "activities" && isSteady(before[field] as object[], after[field] as object[]);
    })
  );
}

/**
 * Whether the conversation has the same messages with the same steps, and at most the words of a running turn have
 * become more. The screen's list needn't be put together again for that.
 */
export function isSteady(earlier: readonly object[] | undefined, now: readonly object[] | undefined): boolean {
  if (earlier === now) return true;
  if (!earlier || earlier.length !== now?.length) return false;
  // Nearly all are the same, and there can be ten thousand.
  for (let at = now.length - 1; at >= 0; at--) {
    if (earlier[at] !== now[at] && !hasOnlyGrown(earlier[at]!, now[at]!)) return false;
  }
  return true;
}

/** Answers the list that it was given first, as long as the later ones are steady. */
export function steadyMessages(): (messages: Message[] | undefined) => Message[] | undefined {
  let shown: Message[] | undefined;
  let latest: Message[] | undefined;
  return (messages) => {
    if (messages === latest) return shown;
    latest = messages;
    if (!isSteady(shown, messages)) shown = messages;
    return shown;
  };
}
