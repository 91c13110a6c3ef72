import { startDesk } from "#test/shell/desk.ts";
import type { Row } from "../row.ts";

const EVENTS = 1000;

export default {
  name: "1,000 events of the host heard by a page",
  unit: "ms",
  goal: { value: 200 },
  async prepare(scope) {
    const desk = await startDesk();
    scope.add(() => void desk[Symbol.asyncDispose]());
    const window = await desk.open();
    let all = Promise.withResolvers<void>();
    desk.shell.handle("heard all", () => all.resolve());
    await desk.inPage(window, (port) => {
      let heard = 0;
      port.on("progress", () => {
        if (++heard % 1000 === 0) port.tell("heard all");
      });
    });
    return {
      async ours() {
        all = Promise.withResolvers();
        const begun = performance.now();
        for (let event = 0; event < EVENTS; event++) window.send("progress", { event, done: event / EVENTS });
        await all.promise;
        return performance.now() - begun;
      },
    };
  },
} satisfies Row;
