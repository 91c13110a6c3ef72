import type { AppActivity, Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { type Row, timeOf } from "../row.ts";

const FLUSHES = 1000;
const turnId = "turn-1";
const tool = { name: "read_file", status: "success", output: "done" };
const rows = Array.from({ length: 599 }, (_, index): AppActivity => {
  const itemId = `i${index}`;
  return { kind: "tool", id: itemId, turnId, itemId, index, activityId: index, callId: `c${index}`, tool };
});
const host: Message = {
  id: "a",
  role: "agent",
  content: "",
  createdAt: "",
  turnId,
  agentStatus: "streaming",
  activities: rows,
};
const others = Array.from({ length: 2000 }, (_, at): Message => ({ ...host, id: `m${at}`, turnId: `old-${at}` }));

export default {
  name: "Held-back text reaches a turn with 600 rows",
  unit: "ms",
  goal: { value: 0.1 },
  prepare: () => ({
    async ours() {
      let messages = [...others, host];
      const all = await timeOf(() => {
        for (let at = 0; at < FLUSHES; at++) {
          const deltas = [0, 1, 2].map((n) => ({
            kind: "text" as const,
            itemId: "answer",
            turnId,
            index: 600,
            text: "word ",
            lastFanoutSeq: 3 * at + n,
          }));
          messages = reduce(messages, { source: "live", host: { id: host.id }, deltas });
        }
      });
      return all / FLUSHES;
    },
  }),
} satisfies Row;
