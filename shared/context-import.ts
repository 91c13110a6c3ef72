import { filledText, finite, nullable, or, type ReadBy, type Reader, record, text, wordOf } from "./readers.ts";

/** What a device tells of the sessions that were imported from this and other computers. */

const words = or(text(8192), "");
const number = or(finite, 0);
const runStatus = or(wordOf("running", "partial", "completed", "cancelled", "failed"), "unknown" as const);

export const contextImportRun = record({
  import_id: filledText(512),
  source_id: words,
  status: runStatus,
  planned_count: number,
  planned_bytes: number,
  done_count: number,
  done_bytes: number,
  failed_count: number,
  skipped_count: number,
  created_at: number,
  finished_at: number,
});
/** One upload of a computer's agent sessions. */
export type ContextImportRun = ReadBy<typeof contextImportRun>;

const lastStatus: Reader<ContextImportRun["status"] | ""> = (value) => (value === "" ? "" : runStatus(value));

export const contextImportSource = record({
  source_id: filledText(512),
  device_key: words,
  agent: or(wordOf("codex", "claude_code"), "unknown" as const),
  device_name: words,
  target_path: filledText(8192),
  agent_folder: words,
  agent_dir: words,
  status: or(wordOf("ok", "relocated", "missing"), "unknown" as const),
  last_status: lastStatus,
  /** Seconds since 1970; 0 for never. */
  last_import_at: number,
  created_at: number,
  updated_at: number,
  last_run: or(nullable(contextImportRun), null),
  location_lease: words,
});
/** Where the sessions of one agent on one computer are kept. */
export type ContextImportSource = ReadBy<typeof contextImportSource>;
