import { expect, test } from "vitest";
import { newestQuestion } from "./newest-question.ts";

test("only the newest question counts, and it is under way until it ends or is dropped", async () => {
  const [told, busy]: [string[], boolean[]] = [[], []];
  const { ask, drop } = newestQuestion((isBusy) => busy.push(isBusy));
  const asked = (name: string) => {
    const answer = Promise.withResolvers<void>();
    const done = ask(async (isNewest) => {
      await answer.promise;
      if (isNewest()) told.push(name);
    });
    return { answer, done };
  };
  const [first, second] = [asked("first"), asked("second")];
  first.answer.resolve();
  await first.done;
  expect([told, busy]).toEqual([[], [true]]);
  second.answer.reject(new Error("lost"));
  await expect(second.done).rejects.toThrow("lost");
  const third = asked("third");
  third.answer.resolve();
  await third.done;
  expect([told, busy]).toEqual([["third"], [true, false, true, false]]);
  const dropped = asked("dropped");
  drop();
  expect(busy.at(-1)).toBe(false);
  dropped.answer.resolve();
  await dropped.done;
  expect(told).toEqual(["third"]);
});
