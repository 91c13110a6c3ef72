import { isRecord, or, record, text, type ReadBy } from "#shared/readers.ts";
import { amount, isTrue } from "./readers.ts";

const words = or(text(1_000_000), "");

/** An app that an agent began. Its id is the only way to discard it; a guess could delete another one's work. */
export const normalizeDraft = record({
  id: (value) => text(512)(value) || undefined,
  name: words,
  display_name: words,
  description: words,
  icon_emoji: words,
  state: () => "draft" as const,
  stage: words,
  agent_id: words,
  session_short_id: words,
  session_id: words,
  updated_at: words,
});
export type AppDraft = ReadBy<typeof normalizeDraft>;

const restore = record({
  restore_id: words,
  app_name: words,
  target_commit: words,
  target_version_id: words,
  // Taken as sent: a state of a newer device must not turn running work into a failure.
  state: words,
  build_state: words,
  queue_position: amount,
  mem_available_bytes: amount,
  mem_need_bytes: amount,
  attempt: amount,
  max_attempts: amount,
  failure_kind: words,
  log: words,
  diagnostic: words,
  restored_version_id: words,
  restored_commit: words,
  revision: amount,
  cleanup_failed: isTrue,
  finished_at: words,
});
export type AppVersionRestore = ReadBy<typeof restore>;

/** An app on its way back to an earlier version. Always reads, whatever the device sends. */
export function normalizeVersionRestore(value: unknown): AppVersionRestore {
  const answer = isRecord(value) ? value : {};
  const read = restore(isRecord(answer["restore"]) ? answer["restore"] : answer) as AppVersionRestore;
  return { ...read, app_name: read.app_name || (text()(answer["app"]) ?? "") };
}
