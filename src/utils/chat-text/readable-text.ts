import { bodyText } from "../chat/timeline/body.ts";
import type { Message } from "../chat/timeline/records.ts";
import { cleanTimelineText } from "./clean-timeline-text.ts";

/** All that a message says, without what an agent has written for cards and forms. */
export function readableText(message: Message): string {
  const text = bodyText(message);
  return message.role === "agent" ? cleanTimelineText(text).trim() : text;
}
