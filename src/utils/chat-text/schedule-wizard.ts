import { SCHEDULE_WIZARD_FENCE } from "#shared/chat-wire.ts";
import { fencedBlocks } from "./fenced-blocks.ts";

const START = `\`\`\`${SCHEDULE_WIZARD_FENCE}`;
/** Begins the line that sums the block up for older clients. */
const CLOCK = "🕐";

/** The text without what the schedule form reads. A block that was cut off takes the rest with it. */
export function stripWizardContent(text: string): string {
  const first = text.indexOf(START);
  if (first < 0) return text;
  const blocks = fencedBlocks(text, SCHEDULE_WIZARD_FENCE);
  if (!blocks.length) {
    const card = text.lastIndexOf(CLOCK, first);
    return text.slice(0, card < 0 ? first : card).trim();
  }
  const kept = blocks.map(({ start }, at) => withoutCardLine(text.slice(blocks[at - 1]?.end ?? 0, start)));
  return [...kept, text.slice(blocks.at(-1)!.end)].join("\n").trim();
}

function withoutCardLine(before: string): string {
  const text = before.trimEnd();
  const line = text.lastIndexOf("\n") + 1;
  return text.startsWith(CLOCK, line) ? text.slice(0, line) : before;
}
