import type { ProducedFile } from "#src/utils/chat-text/produced-files-view.ts";

const PRODUCED_FILES_COLLAPSED_COUNT = 3;
/** Hiding a single file would save no room. */
const PRODUCED_FILES_MIN_HIDDEN = 2;

/** The files that can be told apart: each path once, where it came first and as it came last. */
export function listedFiles(files: (ProducedFile | undefined)[]): ProducedFile[] {
  const listed = new Map<string | ProducedFile, ProducedFile>();
  for (const file of files) if (file && (file.path || file.name)) listed.set(file.path || file, file);
  return [...listed.values()];
}

/** Which entries a folded list shows: those that can be acted on, then the first others. */
export function foldedEntries<Entry extends { action?: unknown }>(
  entries: Entry[],
): { shown: Entry[]; hidden: number } {
  const pinned = entries.filter(({ action }) => action);
  const others = entries.filter(({ action }) => !action);
  const shown = [...pinned, ...others.slice(0, Math.max(0, PRODUCED_FILES_COLLAPSED_COUNT - pinned.length))];
  const hidden = entries.length - shown.length;
  return hidden >= PRODUCED_FILES_MIN_HIDDEN ? { shown, hidden } : { shown: entries, hidden: 0 };
}
