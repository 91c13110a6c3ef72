import type { DayRecord } from "./records.ts";

/** A stay in one program. */
export type Segment = {
  id: number;
  lastId: number;
  startedAt: number;
  endedAt: number;
  app: string;
  title: string;
  content: string;
  recordCount: number;
  sourceCount: number;
};

const BREAK_MS = 600_000;

export function buildActivitySegments(records: readonly DayRecord[]): Segment[] {
  const segments: Segment[] = [];
  for (const { id, app, title, content, startedAt, endedAt, sourceSeqs } of records) {
    const last = segments.at(-1);
    if (last?.app === app && startedAt - last.endedAt <= BREAK_MS) {
      last.lastId = id;
      last.endedAt = Math.max(last.endedAt, endedAt);
      last.title = title;
      last.content = content;
      last.recordCount++;
      last.sourceCount += sourceSeqs.length;
    } else {
      const counts = { recordCount: 1, sourceCount: sourceSeqs.length };
      segments.push({ id, lastId: id, startedAt, endedAt, app, title, content, ...counts });
    }
  }
  return segments;
}
