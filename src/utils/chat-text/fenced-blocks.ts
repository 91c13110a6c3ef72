import {
  APP_BLOCK_CLOSE,
  APP_BLOCK_OPEN,
  CONNECTOR_ENROLLMENT_INTENT_FENCE,
  CONNECTOR_SETUP_DRAFT_FENCE,
  HARDWARE_CAMERA_INTENT_FENCE,
  HARDWARE_ENROLLMENT_INTENT_FENCE,
} from "#shared/chat-wire.ts";
import type { Range } from "./code-ranges.ts";

/** Blocks of a reply that are written for the client. Closed ones are found by their label, in any case. */
export function fencedBlocks(content: string, label: string): (Range & { body: string })[] {
  const blocks: (Range & { body: string })[] = [];
  const opening = new RegExp(`\`\`\`${label}[^\\S\\n]*\\n`, "gi");
  for (let match = opening.exec(content); match; match = opening.exec(content)) {
    const bodyStart = opening.lastIndex;
    // The line feed of the opening line closes an empty block.
    const bodyEnd = content.indexOf("\n```", bodyStart - 1);
    if (bodyEnd < 0) break;
    const end = bodyEnd + 4;
    blocks.push({ start: match.index, end, body: content.slice(bodyStart, Math.max(bodyStart, bodyEnd)) });
    opening.lastIndex = end;
  }
  return blocks;
}

/** Where the JSON ends that begins there; what was cut off ends at the next empty line, since no JSON of theirs has one. */
export function endOfJson(content: string, from: number): number {
  const start = from + /^\s*/.exec(content.slice(from))![0].length;
  let depth = 0;
  let isText = false;
  for (let at = start; content[start] === "{" && at < content.length; at++) {
    const sign = content[at];
    if (isText) {
      if (sign === "\\") at++;
      else if (sign === '"') isText = false;
    } else if (sign === '"') isText = true;
    else if (sign === "{" || sign === "[") depth++;
    else if ((sign === "}" || sign === "]") && --depth === 0) return at + 1;
  }
  const rest = /\n[ \t]*\n/.exec(content.slice(from));
  return rest ? from + rest.index : content.length;
}

/** The last block of a kind, when nothing closes it: the text was cut off there, or the agent has forgotten to. */
export function openBlock(content: string, label: string, from = 0): Range | undefined {
  const opening = new RegExp(`\`\`\`${label}(?![\\w-])[^\\S\\n]*`, "i").exec(content.slice(from));
  if (!opening) return undefined;
  const start = from + opening.index;
  const end = endOfJson(content, start + opening[0].length);
  return { start, end: end + (/^\s*```/.exec(content.slice(end))?.[0].length ?? 0) };
}

function withoutFencedBlocks(content: string, label: string): string {
  const blocks = fencedBlocks(content, label);
  // Blanks go once the block is found: looking for both together takes half a minute on a long run of them.
  const kept = blocks.map(({ start }, at) => content.slice(blocks[at - 1]?.end ?? 0, start).trimEnd());
  return blocks.length ? kept.join("") + content.slice(blocks.at(-1)!.end) : content;
}

/** The text without proposals and intents that other screens read. */
export const stripConnectorSetupDraftFences = (content: string): string =>
  [
    CONNECTOR_SETUP_DRAFT_FENCE,
    HARDWARE_CAMERA_INTENT_FENCE,
    HARDWARE_ENROLLMENT_INTENT_FENCE,
    CONNECTOR_ENROLLMENT_INTENT_FENCE,
  ]
    .reduce(withoutFencedBlocks, content)
    .trim();

/** The text without the code of a generated app; what stands around it stays. */
export function stripAppBlock(reply: string): string {
  const open = reply.indexOf(APP_BLOCK_OPEN);
  if (open < 0) return reply;
  const close = reply.indexOf(APP_BLOCK_CLOSE, open);
  const after = close < 0 ? "" : reply.slice(close + APP_BLOCK_CLOSE.length).trimStart();
  return (reply.slice(0, open).trimEnd() + (after && `\n\n${after}`)).trim();
}
