import { globSync } from "node:fs";
import { basename } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { Scope } from "#shared/scope.ts";
import { withinTime } from "#shared/within-time.ts";
import { install } from "#tools/install.mjs";
import type { Row, Side } from "./row.ts";

const here = fileURLToPath(new URL(".", import.meta.url));
const wanted = process.argv.slice(2);
const files = globSync("rows/*.ts", { cwd: here })
  .map((file) => basename(file, ".ts"))
  .sort()
  .filter((name) => !wanted.length || wanted.some((word) => name.includes(word)));

/** No row may keep the others from being measured. */
const LONGEST_ROW_MS = 5 * 60_000;

const short = (value: number): string => String(Number(value.toPrecision(3)));

type Measured = { ours: number; reference: number | undefined };

async function measure(row: Row): Promise<Measured> {
  const scope = new Scope();
  try {
    return await withinTime(LONGEST_ROW_MS, measureIn(scope, row), () => new Error("It took too long"));
  } finally {
    scope.end();
  }
}

async function measureIn(scope: Scope, row: Row): Promise<Measured> {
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
}

const print = (cells: string[]) =>
  process.stdout.write(`${cells.map((cell, at) => (at ? cell.padStart(14) : cell.padEnd(68))).join("")}\n`);

if (!files.length) throw new Error(`No row is named like ${wanted.join(" or ")}`);
if (!(await install(`${here}references`))) process.exit(1);

print(["", "ours", "reference", "ratio", "goal"]);
for (const file of files) {
  const { default: row } = (await import(pathToFileURL(`${here}rows/${file}.ts`).href)) as { default: Row };
  const measured = await measure(row).catch((error: unknown) => console.error(`${row.name} FAILED:`, error));
  if (!measured) {
    process.exitCode = 1;
    continue;
  }
  const { ours, reference } = measured;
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
