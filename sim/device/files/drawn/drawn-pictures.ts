import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, posix } from "node:path";
import { constant, count, either, filledText, optional, readJson, record } from "#shared/readers.ts";
import { type Picture, planPictures } from "./plan.ts";

/** Holds what was done with the pictures. It lies among the device's files, and none of its lists shows it. */
export const DRAWN = ".drawn";
export const CAMERA_FOLDER = "/data/user/Photos/Camera";

/** Of all that are planned until the end, only the newest may be there. */
const plan = record({ total: count, end: count, newest: optional(count) });
const path = filledText(8192);
const change = either(
  record({ to: path, from: path, how: either(constant("move"), constant("copy")) }),
  record({ from: path, how: constant("drop") }),
);
type Change = NonNullable<ReturnType<typeof change>>;
type Folders = Map<string, Map<string, Picture>>;

/** So many, or the newest ones of so many, as if nobody had taken any before. */
export type Amount = number | { newest: number; of: number };

/**
 * Pictures that have no file: they are drawn when somebody looks at them. They can be moved, copied and deleted like all
 * others, and stay so after a restart.
 */
export class DrawnPictures {
  readonly #file: string;
  readonly #plan: NonNullable<ReturnType<typeof plan>>;
  readonly #changes: Change[];
  #made: Folders | undefined;

  constructor(root: string, amount: Amount, now: number) {
    this.#file = join(root, DRAWN);
    const known = readLines(this.#file);
    const begun = known[0] === undefined ? undefined : readJson(known[0], plan);
    const wanted = typeof amount === "number" ? { total: amount } : { total: amount.of, newest: amount.newest };
    this.#plan = begun ?? { ...wanted, end: Math.floor(now / 1000) };
    this.#changes = begun ? known.slice(1).flatMap((line) => readJson(line, change) ?? []) : [];
    if (begun) return;
    mkdirSync(join(root, CAMERA_FOLDER), { recursive: true });
    writeFileSync(this.#file, `${JSON.stringify(this.#plan)}\n`);
  }

  in(folder: string): ReadonlyMap<string, Picture> | undefined {
    return this.#mayHold(folder) ? this.#folders.get(folder) : undefined;
  }

  find(at: string): Picture | undefined {
    const { dir, base } = posix.parse(at);
    return this.in(dir)?.get(base);
  }

  /** One picture, or all that lie somewhere below a folder. */
  move(from: string, to: string): void {
    this.#note({ how: "move", from, to });
  }

  copy(from: string, to: string): void {
    this.#note({ how: "copy", from, to });
  }

  drop(from: string): void {
    this.#note({ how: "drop", from });
  }

  #mayHold(folder: string): boolean {
    return this.#made !== undefined || folder === CAMERA_FOLDER || this.#changes.length > 0;
  }

  get #folders(): Folders {
    if (!this.#made) {
      const { total, end, newest } = this.#plan;
      const planned = planPictures(total, end);
      const there = newest ? planned.filter(({ takenAt }) => takenAt > 0).slice(-newest) : planned;
      const pictures = there.map((picture) => [picture.name, picture] as const);
      this.#made = new Map([[CAMERA_FOLDER, new Map(pictures)]]);
      for (const earlier of this.#changes) apply(this.#made, earlier);
    }
    return this.#made;
  }

  #note(next: Change): void {
    if (!apply(this.#folders, next)) return;
    this.#changes.push(next);
    appendFileSync(this.#file, `${JSON.stringify(next)}\n`);
  }
}

function readLines(file: string): string[] {
  try {
    return readFileSync(file, "utf8").split("\n").filter(Boolean);
  } catch {
    return [];
  }
}

/** False when there was no picture. */
function apply(folders: Folders, next: Change): boolean {
  const { dir, base } = posix.parse(next.from);
  const picture = folders.get(dir)?.get(base);
  if (picture) {
    if (next.how !== "copy") folders.get(dir)?.delete(base);
    if (next.how !== "drop") put(folders, next.to, picture);
    return true;
  }
  const below = [...folders].filter(([folder]) => folder === next.from || folder.startsWith(`${next.from}/`));
  for (const [folder, pictures] of below) {
    if (next.how !== "copy") folders.delete(folder);
    if (next.how !== "drop") folders.set(next.to + folder.slice(next.from.length), new Map(pictures));
  }
  return below.some(([, pictures]) => pictures.size > 0);
}

function put(folders: Folders, at: string, picture: Picture): void {
  const { dir, base } = posix.parse(at);
  const there = folders.get(dir) ?? new Map<string, Picture>();
  folders.set(dir, there.set(base, picture));
}
