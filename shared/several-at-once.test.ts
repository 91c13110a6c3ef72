import { expect, test } from "vitest";
import { severalAtOnce } from "./several-at-once.ts";

test("so many work at the same time, and nothing more begins after a failure", async () => {
  const begun: string[] = [];
  const ends: PromiseWithResolvers<void>[] = [];
  const all = severalAtOnce(["a", "b", "c", "d"], 2, (item, at) => {
    begun.push(`${at}${item}`);
    const end = Promise.withResolvers<void>();
    ends.push(end);
    return end.promise;
  });
  expect(begun).toEqual(["0a", "1b"]);
  ends[1]!.resolve();
  await expect.poll(() => begun).toEqual(["0a", "1b", "2c"]);
  ends[0]!.reject(new Error("away"));
  await expect(all).rejects.toThrow("away");
  ends[2]!.resolve();
  await ends[2]!.promise;
  expect(begun).toEqual(["0a", "1b", "2c"]);
});
