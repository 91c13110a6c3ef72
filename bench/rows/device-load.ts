import { loadFullDevice } from "../full-device.ts";
import { type Row, timeOf } from "../row.ts";

export default {
  name: "A simulated device loads 200 conversations of 100 turns",
  unit: "ms",
  goal: { value: 1000 },
  rounds: 3,
  prepare: () => ({ ours: () => timeOf(loadFullDevice) }),
} satisfies Row;
