import { expect, test } from "vitest";
import { CommandLedger } from "./command-ledger.ts";

test("a command that comes again isn't run again, whatever has become of its answer", async () => {
  let now = 0;
  const ledger = new CommandLedger(() => now);
  const runs: string[] = [];
  const run = (id: string, text = "x", answer = "short", partition = "p") =>
    ledger.run(partition, id, text, async () => {
      runs.push(`${partition} ${id}`);
      return { success: true, answer };
    });
  const long = "x".repeat(20 * 1024 * 1024);
  const first = run("1");
  expect(await Promise.all([first, run("1")])).toEqual([await first, await first]);
  expect(await run("1", "another wish")).toMatchObject({ code: "pc_command_conflict" });
  await run("1", "x", "short", "q");
  await run("2", "x", long);
  await run("3", "x", long);
  expect([await run("1"), await run("2")]).toMatchObject([{ answer: "short" }, { code: "pc_result_gone" }]);
  expect(runs).toEqual(["p 1", "q 1", "p 2", "p 3"]);
  now = 10 * 60_000;
  await run("1");
  expect(runs.at(-1)).toBe("p 1");
});
