import { timeToDevice } from "../connecting.ts";
import type { Row } from "../row.ts";

export default {
  name: "From the sign-in to a device whose remembered address is dead",
  unit: "ms",
  goal: { value: 1300 },
  rounds: 3,
  prepare: async (scope) => ({ ours: await timeToDevice(scope, { addressIsDead: true }) }),
} satisfies Row;
