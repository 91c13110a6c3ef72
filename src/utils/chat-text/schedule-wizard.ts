import { SCHEDULE_WIZARD_FENCE } from "#shared/chat-wire.ts";
import { fencedBlocks, openBlock } from "./fenced-blocks.ts";

const START = `\`\`\`${SCHEDULE_WIZARD_FENCE}`;
/** Begins the line that sums the block up for older clients. */
const CLOCK = "🕐";

/** The text without what the schedule form reads, and without the line above each block that sums it up. */
export function stripWizardContent(text: string): string {
  if (!text.includes(START)) return text;
  const closed = fencedBlocks(text, SCHEDULE_WIZARD_FENCE);
  const open = openBlock(text, SCHEDULE_WIZARD_FENCE, closed.at(-1)?.end);
  const blocks = open ? [...closed, open] : closed;
  const kept = blocks.map(({ start }, at) => withoutCardLine(text.slice(blocks[at - 1]?.end ?? 0, start)));
  return [...kept, text.slice(blocks.at(-1)?.end)].join("\n").trim();
}

function withoutCardLine(before: string): string {
  const text = before.trimEnd();
  const line = text.lastIndexOf("\n") + 1;
  return text.startsWith(CLOCK, line) ? text.slice(0, line) : before;
}
