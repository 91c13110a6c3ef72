import { text } from "#shared/readers.ts";
import { deleteOwnedRecord, readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** What was being written when the session or the window ended: then the page begins anew. */
export const readFeedbackDraft = (): string => text(10_000)(readOwnedRecord(STORAGE_KEYS.feedbackDraft)) ?? "";
export const forgetFeedbackDraft = (): void => deleteOwnedRecord(STORAGE_KEYS.feedbackDraft);
export function keepFeedbackDraft(draft: string): void {
  if (draft.trim()) writeOwnedRecord(STORAGE_KEYS.feedbackDraft, draft);
  else forgetFeedbackDraft();
}
