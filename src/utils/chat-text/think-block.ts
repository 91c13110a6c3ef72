const OPEN = "<think>";
const CLOSE = "</think>";

export type ThinkBlock = { thinking: string; body: string; inThinking: boolean };

/** Older backends put their reasoning before the answer, in the same text. */
export function extractThinkBlock(raw = ""): ThinkBlock {
  const text = raw.trimStart();
  if (!text.startsWith(OPEN)) return { thinking: "", body: raw, inThinking: false };
  const end = text.indexOf(CLOSE, OPEN.length);
  if (end < 0) return { thinking: text.slice(OPEN.length).trim(), body: "", inThinking: true };
  const body = text.slice(end + CLOSE.length).trimStart();
  return { thinking: text.slice(OPEN.length, end).trim(), body, inThinking: false };
}
