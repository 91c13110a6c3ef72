import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { AxeResults, RunOptions } from "axe-core";
import type { Page } from "playwright-core";
import { expect } from "vitest";

const source = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

/** What is known and stays, by its rule, with the reason. */
const ACCEPTED: Record<string, string[]> = {
  // An open menu lies above all parts of the page, and has the focus.
  region: ["[data-dropdown-popup]", "[data-dropdown-popup] *"],
};
/** These join the texts of neighbouring boxes without a space, and take key caps for a name. */
const LEFT_OUT = ["label-content-name-mismatch"];

const options: RunOptions = {
  resultTypes: ["violations"],
  rules: Object.fromEntries(LEFT_OUT.map((rule) => [rule, { enabled: false }])),
};

/** Whoever can't see the page, or has no mouse, can use what it shows now. */
export async function expectAccessible(page: Page): Promise<void> {
  const isThere = await page.evaluate(() => "axe" in window);
  if (!isThere) await page.evaluate(source);
  const { violations } = await page.evaluate(
    (given) => (window as unknown as { axe: { run: (o: RunOptions) => Promise<AxeResults> } }).axe.run(given),
    options,
  );
  const found = [];
  for (const { id, nodes } of violations)
    for (const { target, html, failureSummary } of nodes) {
      const place = target.flat().join(" ");
      const isAccepted = await page.evaluate(
        ([selector, accepted]) => accepted.some((one) => document.querySelector(selector)?.matches(one)),
        [place, ACCEPTED[id] ?? []] as const,
      );
      if (!isAccepted) found.push(`${id} at ${html.slice(0, 200)}: ${failureSummary}`);
    }
  expect(found).toEqual([]);
}
