import { CONTROL, isCjk, type Item, MOST_TITLE } from "./title.ts";

export type Speaker = "self" | "other" | "system" | "unknown";
export type Kind = "message" | "quote" | "image_text" | "system";
export type Block = { text: string; speaker: Speaker; kind: Kind; confidence: "high" | "unknown"; evidence: string };

const LABELS: Record<Speaker, string> = {
  self: "〔我〕",
  other: "〔对方〕",
  system: "〔系统〕",
  unknown: "〔发言人未确认〕",
};

/** A speaker is only known with evidence, and never for what somebody else is quoted with. */
export function block(
  text: string,
  speaker: Speaker = "unknown",
  kind: Kind = "message",
  evidence = "insufficient_visual_evidence",
): Block {
  const isKnown = speaker !== "unknown" && kind !== "quote";
  return { text, kind, speaker: isKnown ? speaker : "unknown", confidence: isKnown ? "high" : "unknown", evidence };
}

/** The lines of one bubble. Pieces of one row stand beside each other, with a blank where the language has some. */
export function joinLines(items: readonly Item[]): string {
  const rows: { y: number; height: number; items: Item[] }[] = [];
  for (const item of items) {
    const [, [, y, , height]] = item;
    const row = rows.at(-1);
    if (row && Math.abs(y - row.y) <= 0.4 * Math.max(height, row.height)) row.items.push(item);
    else rows.push({ y, height, items: [item] });
  }
  return rows
    .map(({ items: inRow }) =>
      inRow
        .toSorted(([, one], [, other]) => one[0] - other[0])
        .reduce((all, [text]) => (!all || (isCjk(all.at(-1)) && isCjk(text[0])) ? all + text : `${all} ${text}`), ""),
    )
    .join("\n");
}

function labelOf({ kind, speaker }: Block, title: string): string {
  if (kind === "quote") return "〔引用〕";
  if (kind === "image_text") return "〔图片/表情中的文字〕";
  if (kind === "system" || speaker === "system") return LABELS.system;
  return speaker === "other" && title ? `〔对方（会话：${title}）〕` : LABELS[speaker];
}

/** What was written could look like a label, and would pass for somebody else's words. */
const withoutLabels = (text: string) => text.replaceAll("〔", "[").replaceAll("〕", "]");

export function renderWechatBlocks(blocks: readonly Block[], conversationTitle = ""): string {
  const given = conversationTitle.trim();
  const title = given.length > MOST_TITLE || CONTROL.test(given) || /[〔〕]/.test(given) ? "" : given;
  return blocks
    .filter(({ text }) => text.trim())
    .map((one) => `${labelOf(one, title)} ${withoutLabels(one.text.trim())}`)
    .join("\n");
}
