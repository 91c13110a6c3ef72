import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { signedInApplication } from "#test/support/signed-in-application.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

test("an agent on this computer gets the application's tools in the settings", async () => {
  const folder = temporaryFolder();
  const codex = join(folder, "codex");
  mkdirSync(codex);
  const { page } = await signedInApplication({}, { CODEX_HOME: codex, CLAUDE_CONFIG_DIR: folder });
  await page.evaluate(() => void (location.hash += "?settings=connectors"));
  await page.getByRole("button", { name: "Coding agents on this computer" }).click();
  const tools = page.getByRole("switch", { name: "Tools for Codex" });
  await tools.click();
  await page.getByText("Has the tools").waitFor();
  expect(readFileSync(join(codex, "config.toml"), "utf8")).toContain("[mcp_servers.quarn]");
  if (process.env["SHOT"]) await page.screenshot({ path: process.env["SHOT"] });
  await tools.click();
  await page.getByText("Has the tools").waitFor({ state: "detached" });
  expect(readFileSync(join(codex, "config.toml"), "utf8")).not.toContain("quarn");
});
