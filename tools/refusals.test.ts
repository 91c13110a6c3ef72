import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";

test("what the system refuses is told in one line, and a mistake of the code with its place", () => {
  const run = (code: string) => {
    const script = `import ${JSON.stringify(import.meta.resolve("./refusals.mjs"))};\n${code}`;
    const { status, stderr } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { encoding: "utf8" });
    return { status, lines: stderr.trim().split("\n") };
  };
  expect(run('await (await import("node:fs/promises")).mkdir("/nowhere/out");')).toEqual({
    status: 1,
    lines: ["ENOENT: no such file or directory, mkdir '/nowhere/out'"],
  });
  const { status, lines } = run("await missing();");
  expect([status, lines[0]]).toEqual([1, "ReferenceError: missing is not defined"]);
  expect(lines[1]).toContain("eval1]:2");
});
