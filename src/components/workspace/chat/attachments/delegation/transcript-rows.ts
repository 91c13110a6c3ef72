import type { Transcript, TranscriptStep } from "#src/utils/chat-text/transcript.ts";

/** One line of the view. Its number stays the same while the log grows. */
export type TranscriptRow = { id: number } & ({ said: string } | { step: TranscriptStep });

export function transcriptRows({ stages, dropped }: Transcript): TranscriptRow[] {
  const rows: TranscriptRow[] = [];
  for (const { narration, steps } of stages) {
    if (narration !== undefined) rows.push({ id: dropped + rows.length, said: narration });
    for (const step of steps) rows.push({ id: dropped + rows.length, step });
  }
  return rows;
}
