import type { Message } from "./records.ts";

/**
 * All that a reply can carry. "output" is what the agent has said or done, which no stop takes back; a "sign" only says
 * something of the turn. A new kind of card is added here, and nowhere else.
 */
const PARTS = {
  content: "output",
  streamingContent: "output",
  activities: "output",
  attachments: "output",
  chatAttachments: "output",
  mediaRefs: "output",
  media: "output",
  suggestions: "output",
  chips: "output",
  optionChips: "output",
  subTasks: "output",
  fileReference: "output",
  fileReferences: "output",
  task: "output",
  toolCall: "output",
  todoList: "output",
  connectorGuide: "output",
  authGuide: "output",
  asyncTask: "output",
  cronTask: "output",
  delegationSummary: "output",
  workspaceChange: "output",
  deleteConfirm: "output",
  permissionRequest: "output",
  errorRecovery: "output",
  audioSource: "output",
  canvasPreview: "output",
  uiHint: "output",
  reasoningContent: "sign",
  inboundMediaUnavailable: "sign",
  inboundAttachmentUnavailable: "sign",
  sourceLabel: "sign",
  pushSeverity: "sign",
  aborted: "sign",
} as const satisfies Partial<Record<keyof Message, "output" | "sign">>;
type Part = keyof typeof PARTS;

const ALL = Object.keys(PARTS) as Part[];
const OUTPUT = ALL.filter((part) => PARTS[part] === "output");

function isThere(message: Message, part: Part): boolean {
  if (part === "todoList") return Boolean(message.todoList?.items.length);
  const value = message[part];
  if (typeof value === "string") return value.trim() !== "";
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}

export const hasOutput = (message: Message): boolean => OUTPUT.some((part) => isThere(message, part));
export const hasAnyPart = (message: Message): boolean => ALL.some((part) => isThere(message, part));
