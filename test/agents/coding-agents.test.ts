import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { codexHome } from "#sim/agents/homes.ts";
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

test("a whole agent moves to the device once the user has seen what leaves", async () => {
  const codex = codexHome(join(temporaryFolder(), "codex"));
  const { page, home } = await signedInApplication(
    {},
    { CODEX_HOME: codex.path, CLAUDE_CONFIG_DIR: temporaryFolder() },
  );
  await page.evaluate(() => void (location.hash += "?settings=coding-agents"));
  const bring = page.getByRole("button", { name: "Copy Codex" });
  await bring.click();
  const question = page.getByRole("alertdialog");
  await question.getByText(/sessions are copied/).waitFor();
  await question.getByRole("button", { name: "Not now" }).click();
  await bring.click();
  await question.getByRole("button", { name: "Copy" }).click();
  await page.getByText(/^Now on /).waitFor();
  if (process.env["SHOT"]) await page.screenshot({ path: process.env["SHOT"] });
  const asked = home.world.journal.entries.filter(({ path }) => path.startsWith("/api/v1/agent-import/uploads"));
  expect(asked.map(({ method, status }) => `${method} ${status}`)).toEqual(["POST 201", "PUT 200", "POST 202"]);

  await bring.click();
  await question.getByRole("button", { name: "Copy" }).click();
  await page.getByText(/already has an agent with that name/).waitFor();
  await page.getByRole("button", { name: "Replace it" }).click();
  await question.getByText("The chats you’ve had with it there are deleted.").waitFor();
  await question.getByRole("button", { name: "Replace it" }).click();
  await page.getByText(/^Now on /).waitFor();
  const decisions = home.world.journal.entries.filter(({ path }) => path.endsWith("/decisions"));
  expect(decisions.map(({ status }) => status)).toEqual([200]);
});
