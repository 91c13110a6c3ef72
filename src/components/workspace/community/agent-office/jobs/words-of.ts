import { textSoFar } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { cleanTimelineText } from "#src/utils/chat-text/clean-timeline-text.ts";

/** All lines are asked for again with every word that comes in, and the messages of before are still the same then. */
const known = new WeakMap<Message, string>();

/** What a message says, without what isn't for reading. Until a reply has ended, its words stand in its steps. */
export function wordsOf(message: Message): string {
  const before = known.get(message);
  if (before !== undefined) return before;
  const said = message.content.trim() === "" ? textSoFar(message) : message.content;
  const words = (message.role === "agent" ? cleanTimelineText(said) : said).trim();
  known.set(message, words);
  return words;
}
