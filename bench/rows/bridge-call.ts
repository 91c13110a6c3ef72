import { startDesk } from "#test/shell/desk.ts";
import type { Row } from "../row.ts";

export default {
  name: "A small question of a page to the host",
  unit: "ms",
  goal: { value: 1 },
  async prepare(scope) {
    const desk = await startDesk();
    scope.add(() => void desk[Symbol.asyncDispose]());
    desk.shell.handle("echo", (value) => value);
    const window = await desk.open();
    return {
      ours: () =>
        desk.inPage(window, async (port) => {
          const times: number[] = [];
          for (let call = 0; call < 300; call++) {
            const begun = performance.now();
            await port.request("echo", { call });
            times.push(performance.now() - begun);
          }
          return times.sort((a, b) => a - b)[150] ?? Number.NaN;
        }),
    };
  },
} satisfies Row;
