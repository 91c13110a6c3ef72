import { startDesk } from "#test/shell/desk.ts";
import type { Row } from "../row.ts";

export default {
  name: "20 MB from the host to a page",
  unit: "ms",
  goal: { value: 600 },
  async prepare(scope) {
    const desk = await startDesk();
    scope.add(() => void desk[Symbol.asyncDispose]());
    const bytes = new Uint8Array(20_000_000).fill(7);
    desk.shell.serve("/bytes", () => new Response(bytes));
    const window = await desk.open();
    return {
      ours: () =>
        desk.inPage(window, async (port) => {
          const begun = performance.now();
          const { byteLength } = await (await port.fetch("/bytes")).arrayBuffer();
          return byteLength === 20_000_000 ? performance.now() - begun : Number.NaN;
        }),
    };
  },
} satisfies Row;
