import { spawnSync } from "node:child_process";
import { resolve } from "node:path";
import { expect, test } from "vitest";

test("what the system refuses is told in one line, and a mistake of the code with its place", () => {
  const run = (code: string) => {
    const script = `import ${JSON.stringify(import.meta.resolve("./refusals.mjs"))};\n${code}`;
    const { status, stderr } = spawnSync(process.execPath, ["--input-type=module", "-e", script], { encoding: "utf8" });
    return { status, lines: stderr.trim().split("\n") };
  };
  const nowhere = resolve("/nowhere/out");
  expect(run(`await (await import("node:fs/promises")).mkdir(${JSON.stringify(nowhere)});`)).toEqual({
    status: 1,
    lines: [`ENOENT: no such file or directory, mkdir '${nowhere}'`],
  });
  const broken = "data:text/javascript,const = 2;";
  const { status, lines } = run(`await import(${JSON.stringify(broken)});`);
  expect([status, ...lines.slice(0, 2)]).toEqual([1, `${broken}:1`, "const = 2;"]);
  expect(lines).toContain("SyntaxError: Unexpected token '='");
});
