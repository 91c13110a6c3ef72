import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { Scope } from "#shared/scope.ts";
import type { Amount } from "#sim/device/files/drawn/drawn-pictures.ts";
import type { Scenario } from "#sim/device/scenario/steps.ts";
import { startHome } from "#sim/home.ts";
import { signIn } from "#test/support/sign-in.ts";
import { build, root } from "#tools/build.ts";
import { openBrowser } from "./browser.ts";

/** The whole workspace in a browser, beside a simulated home. */
export async function openWorkspace(
  scope: Scope,
  scenario: Partial<Scenario> = {},
  pictures: Amount = 0,
): Promise<Page> {
  await build();
  const keep = mkdtempSync(join(tmpdir(), "bench-home-"));
  scope.add(() => rmSync(keep, { recursive: true, force: true, maxRetries: 5 }));
  const home = await startHome({
    pages: join(root, "out/pages"),
    port: 0,
    pace: 0,
    keep,
    pictures,
    scenario: { name: "bench", turns: [], ...scenario },
  });
  scope.add(() => void home.close());
  const page = await (await openBrowser(scope)).newPage({ baseURL: home.ready.url ?? "" });
  await page.goto("/");
  await signIn(page);
  return page;
}
