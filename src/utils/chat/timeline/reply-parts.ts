import { REPLY_CARD_FIELDS } from "../converters/reply-cards.ts";
import type { Message } from "./records.ts";

/**
 * What a reply can carry besides its cards. "output" is what the agent has said or done, which no stop takes back; a "sign"
 * only says something of the turn.
 */
const PARTS = {
  content: "output",
  streamingContent: "output",
  activities: "output",
  attachments: "output",
  chatAttachments: "output",
  mediaRefs: "output",
  media: "output",
  chips: "output",
  fileReference: "output",
  task: "output",
  toolCall: "output",
  todoList: "output",
  connectorGuide: "output",
  authGuide: "output",
  cronTask: "output",
  delegationSummary: "output",
  errorRecovery: "output",
  audioSource: "output",
  uiHint: "output",
  reasoningContent: "sign",
  inboundMediaUnavailable: "sign",
  inboundAttachmentUnavailable: "sign",
  sourceLabel: "sign",
  pushSeverity: "sign",
  aborted: "sign",
} as const satisfies Partial<Record<keyof Message, "output" | "sign">>;
type OtherPart = keyof typeof PARTS;
type Part = OtherPart | (typeof REPLY_CARD_FIELDS)[number];

const others = Object.keys(PARTS) as OtherPart[];
const ALL: readonly Part[] = [...REPLY_CARD_FIELDS, ...others];
const OUTPUT: readonly Part[] = [...REPLY_CARD_FIELDS, ...others.filter((part) => PARTS[part] === "output")];

function isThere(message: Message, part: Part): boolean {
  if (part === "todoList") return Boolean(message.todoList?.items.length);
  const value = message[part];
  if (typeof value === "string") return value.trim() !== "";
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}

export const hasOutput = (message: Message): boolean => OUTPUT.some((part) => isThere(message, part));
export const hasAnyPart = (message: Message): boolean => ALL.some((part) => isThere(message, part));
