import {
  filledText,
  finite,
  list,
  mapped,
  nullable,
  oneOf,
  optional,
  or,
  type ReadBy,
  type Reader,
  record,
  sound,
  text,
  wholeList,
} from "#shared/readers.ts";
import { REPLY_CARD_FIELDS } from "#src/utils/chat/converters/reply-cards.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";

/*
 * Cards come as free records of the device; here they are read once. What can't be read isn't drawn.
 */

/** What is asked about stands on the card whole, or there is none: what was left out would be agreed to with the rest. */
const MOST_IN_TITLE = 200;

/** What is named twice is still one thing. */
const once = <T>(rows: Reader<T[]>, nameOf: (row: T) => unknown) =>
  mapped(rows, (read) => [...new Map(read.map((row) => [nameOf(row), row])).values()]);
const paths = once(
  mapped(wholeList(text()), (read) => read.filter((path) => path.trim() !== "")),
  (path) => path,
);
const somePaths = mapped(paths, (read) => (read.length > 0 ? read : undefined));
const status = optional(text());

/** The question of the turn that the card belongs to. */
const questionItemId = optional(filledText());

export const permissionRequest = record({ paths: somePaths, questionItemId });
export type PermissionRequest = ReadBy<typeof permissionRequest>;

export const deleteConfirm = record({ paths: somePaths, status, questionItemId });
export type DeleteConfirm = ReadBy<typeof deleteConfirm>;

export const workspaceChange = sound(
  record({
    title: optional(filledText(MOST_IN_TITLE)),
    description: optional(filledText()),
    paths: or(paths, []),
    status,
    questionItemId,
  }),
  { title: nullable(text(MOST_IN_TITLE)), description: nullable(text()), paths: nullable(paths) },
);
export type WorkspaceChange = ReadBy<typeof workspaceChange>;

export const asyncTask = record({
  title: filledText(),
  status: text(),
  elapsedMs: optional(finite),
  stages: or(list(record({ label: text(), status: oneOf("completed", "in-progress", "pending") })), []),
  resultSummary: optional(filledText()),
});
export type AsyncTask = ReadBy<typeof asyncTask>;

export const subTasks = once(
  list(record({ id: filledText(), label: text(), status: text(), errorReason: optional(filledText()) })),
  ({ id }) => id,
);
export type SubTask = ReadBy<typeof subTasks>[number];

export const canvasPreview = record({ title: optional(filledText()), htmlContent: filledText(Infinity) });
export type Canvas = ReadBy<typeof canvasPreview>;

export const fileReferences = once(list(record({ path: filledText() })), ({ path }) => path);

const chip = record({ id: filledText(), label: filledText() });
/** Some devices send only the words. */
export const chips = once(
  list((value) => (typeof value === "string" && value ? { id: value, label: value } : chip(value))),
  ({ label }) => label,
);

type CardField = (typeof REPLY_CARD_FIELDS)[number];
const READERS: Record<CardField, Reader<unknown>> = {
  permissionRequest,
  deleteConfirm,
  workspaceChange,
  asyncTask,
  subTasks,
  canvasPreview,
  fileReferences,
  suggestions: chips,
  optionChips: chips,
};
/** Nobody misses them. */
const EXTRAS: readonly CardField[] = ["suggestions", "optionChips"];

const DECISIONS: readonly CardField[] = ["permissionRequest", "deleteConfirm", "workspaceChange"];

/** Some devices name cards that a reply doesn't have. */
const isBlank = (value: unknown): boolean =>
  value === undefined ||
  value === null ||
  value === "" ||
  (typeof value === "object" && Object.values(value).every(isBlank));

function canDraw(message: Message, field: CardField): boolean {
  const read = READERS[field](message[field]);
  return Array.isArray(read) ? read.length > 0 : read !== undefined;
}

const isUnread = (message: Message, field: CardField) => !isBlank(message[field]) && !canDraw(message, field);

/** Whether a reply has a card of which nothing can be drawn. */
export const hasUnreadCard = (message: Message): boolean =>
  REPLY_CARD_FIELDS.some((field) => !EXTRAS.includes(field) && isUnread(message, field));

/** Whether a reply asks for something that can't be shown whole. */
export const hasUnseenDecision = (message: Message): boolean => DECISIONS.some((field) => isUnread(message, field));

/** The message as it is drawn. */
export const withoutUnreadCards = (message: Message): Message => ({
  ...message,
  ...Object.fromEntries(
    REPLY_CARD_FIELDS.filter((field) => !canDraw(message, field)).map((field) => [field, undefined]),
  ),
});
