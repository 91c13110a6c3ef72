import { timeToDevice } from "../connecting.ts";
import type { Row } from "../row.ts";

export default {
  name: "From the sign-in to the device",
  unit: "ms",
  goal: { value: 300 },
  rounds: 3,
  prepare: async (scope) => ({ ours: await timeToDevice(scope) }),
} satisfies Row;
