import { expect, test } from "vitest";
import { watchUserAway } from "./user-away.ts";

test("whoever wakes a computer isn't there before it is known that its screen is open", async () => {
  const said: boolean[] = [];
  const answers: PromiseWithResolvers<"active" | "locked">[] = [];
  const hear: { locked?: (isLocked: boolean) => void; sleep?: (isAsleep: boolean) => void } = {};
  const idle = {
    state() {
      const answer = Promise.withResolvers<"active" | "locked">();
      answers.push(answer);
      return answer.promise;
    },
    onLocked: (listener: (isLocked: boolean) => void) => ((hear.locked = listener), () => {}),
  };
  watchUserAway({ idle, sleep: { on: (listener) => ((hear.sleep = listener), () => {}) } }, (isAway) =>
    said.push(isAway),
  );
  const answer = async (state: "active" | "locked") => {
    answers.at(-1)!.resolve(state);
    await new Promise(setImmediate);
    return said.splice(0);
  };
  expect(await answer("active")).toEqual([false]);
  hear.sleep!(true);
  hear.sleep!(false);
  expect(said.splice(0)).toEqual([true]);
  expect(await answer("locked")).toEqual([true]);
  hear.locked!(false);
  hear.sleep!(true);
  hear.sleep!(false);
  // The system was faster than its answer.
  hear.locked!(true);
  expect(await answer("active")).toEqual([false, true, true]);
});
