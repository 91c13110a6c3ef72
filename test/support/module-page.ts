import { rm } from "node:fs/promises";
import { onTestFinished } from "vitest";
import { buildModulePage } from "./build-module-page.ts";

/** A folder with a page that runs one module of the repository, for tests of code that has no screen of its own. */
export async function modulePage(module: string): Promise<string> {
  const folder = await buildModulePage(module);
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}
