import { expect, test } from "vitest";
import { onceFree, onceFreeNow } from "./held-files.ts";

test.each([
  ["a scanner lets go of the file after a moment", "win32", ["EPERM", "EACCES", "EBUSY"], "done after 4"],
  ["somebody keeps it", "win32", Array(50).fill("EBUSY"), "EBUSY after 9"],
  ["the disk is full", "win32", ["ENOSPC"], "ENOSPC after 1"],
  ["elsewhere a refusal is one", "linux", ["EPERM"], "EPERM after 1"],
])("%s", async (_, platform, troubles, outcome) => {
  let tries = 0;
  const work = () => {
    const code = troubles[tries++];
    if (code) throw Object.assign(new Error(code), { code });
  };
  const endOf = async (begin: () => Promise<void> | void) => {
    tries = 0;
    const end = await (async () => begin())().then(
      () => "done",
      (error: Error) => error.message,
    );
    return `${end} after ${tries}`;
  };
  expect(await endOf(() => onceFree(platform, async () => work()))).toBe(outcome);
  expect(await endOf(() => onceFreeNow(platform, work))).toBe(outcome);
});
