import { globSync } from "node:fs";
import { basename } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { Scope } from "#shared/scope.ts";
import { install } from "#tools/install.mjs";
import type { Row, Side } from "./row.ts";

const here = fileURLToPath(new URL(".", import.meta.url));
const wanted = process.argv.slice(2);
const files = globSync("rows/*.ts", { cwd: here })
  .map((file) => basename(file, ".ts"))
  .sort()
  .filter((name) => !wanted.length || wanted.some((word) => name.includes(word)));

const short = (value: number): string => String(Number(value.toPrecision(3)));

async function measure(row: Row): Promise<{ ours: number; reference: number | undefined }> {
  const scope = new Scope();
  try {
    const sides = await row.prepare(scope);
    const measured = { ours: [] as number[], reference: [] as number[] };
    // In turn, so that a busy moment of the computer meets both.
    for (let round = row.isWarm ? 1 : 0; round <= (row.rounds ?? 7); round++) {
      for (const name of ["ours", "reference"] as const) {
        const side: Side | undefined = sides[name];
        const value = await side?.();
        if (round > 0 && value !== undefined) measured[name].push(value);
      }
    }
    // The best round is the truest: whatever else the computer does only adds to the others.
    return { ours: Math.min(...measured.ours), reference: sides.reference && Math.min(...measured.reference) };
  } finally {
    scope.end();
  }
}

const print = (cells: string[]) =>
  process.stdout.write(`${cells.map((cell, at) => (at ? cell.padStart(14) : cell.padEnd(68))).join("")}\n`);

if (!files.length) throw new Error(`No row is named like ${wanted.join(" or ")}`);
if (!(await install(`${here}references`))) process.exit(1);

print(["", "ours", "reference", "ratio", "goal"]);
for (const file of files) {
  const { default: row } = (await import(pathToFileURL(`${here}rows/${file}.ts`).href)) as { default: Row };
  const { ours, reference } = await measure(row);
  const ratio = reference === undefined ? undefined : ours / reference;
  const reached = "ratio" in row.goal ? (ratio ?? Number.NaN) <= row.goal.ratio : ours <= row.goal.value;
  if (!reached) process.exitCode = 1;
  print([
    row.reference ? `${row.name} (${row.reference})` : row.name,
    `${short(ours)} ${row.unit}`,
    reference === undefined ? "" : `${short(reference)} ${row.unit}`,
    ratio === undefined ? "" : short(ratio),
    `${"ratio" in row.goal ? short(row.goal.ratio) : `${row.goal.value} ${row.unit}`}${reached ? "" : " MISSED"}`,
  ]);
}
// A reference may keep something running.
process.exit();
