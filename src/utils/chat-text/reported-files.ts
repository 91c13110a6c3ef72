import { cronSummaries } from "./cron-fences.ts";
import type { ProducedFile } from "./produced-files-view.ts";

/** The files that the data of scheduled tasks name in a text. Some devices name them nowhere else. */
export const reportedFiles = (text: string): ProducedFile[] =>
  cronSummaries(text).summaries.flatMap(({ attachments = [] }) =>
    attachments.map(({ path, name, size = 0 }) => ({ path, name, size, mtime: 0 })),
  );

/** Each path once, as it is named first. */
export function eachFileOnce(files: readonly ProducedFile[]): ProducedFile[] {
  const each = new Map<string, ProducedFile>();
  for (const file of files) if (!each.has(file.path)) each.set(file.path, file);
  return [...each.values()];
}
