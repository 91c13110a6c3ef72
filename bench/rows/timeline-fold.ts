import { fillerTurn } from "#sim/device/scenario/filler.ts";
import { rowsOf } from "#sim/device/scenario/scripted.ts";
import { tailBatch } from "#src/utils/chat/converters/history.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { type Row, timeOf } from "../row.ts";

const counters = { row: 0, write: 0 };
const messages = Array.from({ length: 5000 }, (_, at) => {
  const { user, steps } = fillerTurn(at);
  const turnId = `turn-${at}`;
  return rowsOf(steps, { sessionId: "morvane:u1:main:s1", agentId: "main", turnId, user: { text: user }, counters });
}).flat();

export default {
  name: "A stored conversation of 10,000 messages is folded",
  unit: "ms",
  goal: { value: 150 },
  prepare: () => ({ ours: () => timeOf(() => reduce([], tailBatch({ messages }))) }),
} satisfies Row;
