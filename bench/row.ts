import type { Scope } from "#shared/scope.ts";

/** Measures once and answers in the row's unit. */
export type Side = () => number | Promise<number>;

/** One line of the benchmark: a file in `rows/` exports one as its default. */
export type Row = {
  name: string;
  unit: "ms" | "MB" | "KB";
  /** What ours is measured beside; without one the goal is a plain value. */
  reference?: string;
  /** The most that is good enough: times the reference, or in the row's unit. */
  goal: { ratio: number } | { value: number };
  /** How often each side is measured, in turn. The best one counts. */
  rounds?: number;
  /** Each measurement warms up by itself. Otherwise a first round does, and doesn't count. */
  isWarm?: boolean;
  /** What it starts ends with the scope. */
  prepare(scope: Scope): Promise<{ ours: Side; reference?: Side }> | { ours: Side; reference?: Side };
};

/**
 * The default export of a file in `references/`. Those are plain JavaScript, because the packages that they use are
 * only there once the benchmark has run.
 */
export const reference = async <Value>(file: string): Promise<Value> =>
  ((await import(new URL(`references/${file}`, import.meta.url).href)) as { default: Value }).default;

/** How long the work takes, in milliseconds. */
export async function timeOf(work: () => unknown): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}
