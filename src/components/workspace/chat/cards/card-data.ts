import {
  filledText,
  finite,
  list,
  mapped,
  oneOf,
  optional,
  or,
  type ReadBy,
  type Reader,
  record,
  text,
} from "#shared/readers.ts";

/*
 * Cards come as free records of the device; here they are read once. What can't be read isn't drawn.
 */

/** What is named twice is still one thing. */
const once = <T>(rows: Reader<T[]>, nameOf: (row: T) => unknown) =>
  mapped(rows, (read) => [...new Map(read.map((row) => [nameOf(row), row])).values()]);
const paths = once(list(filledText()), (path) => path);
const somePaths = mapped(paths, (read) => (read.length > 0 ? read : undefined));
const status = optional(text());

/** The question of the turn that the card belongs to. */
const questionItemId = optional(filledText());

export const permissionRequest = record({ paths: somePaths, questionItemId });
export type PermissionRequest = ReadBy<typeof permissionRequest>;

export const deleteConfirm = record({ paths: somePaths, status, questionItemId });
export type DeleteConfirm = ReadBy<typeof deleteConfirm>;

export const workspaceChange = record({
  title: optional(filledText()),
  description: optional(filledText()),
  paths: or(paths, []),
  status,
  questionItemId,
});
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
