import { fork } from "node:child_process";
import { once } from "node:events";
import { program } from "../full-device.ts";
import type { Row } from "../row.ts";

export default {
  name: "Memory of such a device",
  unit: "MB",
  goal: { value: 300 },
  rounds: 1,
  isWarm: true,
  prepare: () => ({
    async ours() {
      const [memory] = (await once(fork(program), "message")) as [number];
      return memory;
    },
  }),
} satisfies Row;
