import { anything, list, optional, plainRecord, type ReadBy, record } from "#shared/readers.ts";

const MOST = 200;
const records = list(plainRecord, MOST);

/**
 * The cards of a reply by their field of a message, as a stored row and a live frame name them. Each card reads its own
 * record when it is drawn.
 */
const CARDS = {
  permissionRequest: optional(plainRecord, "permission_request"),
  deleteConfirm: optional(plainRecord, "delete_confirm"),
  workspaceChange: optional(plainRecord, "workspace_change"),
  asyncTask: optional(plainRecord, "async_task"),
  canvasPreview: optional(plainRecord, "canvas_preview"),
  subTasks: optional(records, "sub_tasks"),
  fileReferences: optional(records, "file_references"),
  suggestions: optional(list(anything, MOST)),
  optionChips: optional(list(anything, MOST), "option_chips"),
};
export const REPLY_CARD_FIELDS = Object.keys(CARDS) as (keyof typeof CARDS)[];

const cards = record(CARDS);
export type CardFields = ReadBy<typeof cards>;

export const replyCardsFrom = (data: unknown): CardFields => cards(data) ?? {};
