import { expect, test } from "vitest";
import { CommandLedger } from "./command-ledger.ts";
import { serveCommand } from "./commands.ts";

test("an answer that comes after its session is over takes no room", async () => {
  const ledger = new CommandLedger();
  const late = Promise.withResolvers<string>();
  const long = "x".repeat(33 * 1024 * 1024);
  const first = ledger.run("p", "1", "x", async () => ({ success: true, answer: await late.promise }));
  ledger.clear();
  late.resolve(long);
  await first;
  const again = () => ledger.run("p", "2", "x", async () => ({ success: true, answer: "y".repeat(2000) }));
  expect(await again()).toEqual(await again());
});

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

test("after a break in the line a command that comes again has other times, and the result that it had", async () => {
  const owner = { scope: { isCurrent: () => true } } as never;
  const around = { ledger: new CommandLedger(), ownerOf: () => owner, log: () => {} };
  let runs = 0;
  const submit = (late: number, script = "date") => {
    const params = { script, expires_at: 60_000 + late };
    const command = { id: "1", action: "ps.submit", session_id: "s", deadline_ms: 5000 + late, params };
    return serveCommand(around, command, "p", async () => ({ success: true, run: ++runs }));
  };
  expect([await submit(0), await submit(3), runs]).toEqual([{ success: true, run: 1 }, { success: true, run: 1 }, 1]);
  expect(await submit(3, "rm")).toMatchObject({ code: "pc_command_conflict" });
});
