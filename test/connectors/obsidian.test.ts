import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "#test/support/application.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { signIn } from "#test/support/sign-in.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

test("one click connects the vault on this computer, and the agent reads along", async () => {
  const keep = temporaryFolder();
  const home = await homeForTest({ keep });
  const application = await startApplication(temporaryFolder(), home.settings);
  const page = await application.page();
  await signIn(page);
  await page.keyboard.press("Control+,");
  await page.getByRole("button", { name: "Connections" }).click();
  await page.getByRole("textbox", { name: "Search services" }).fill("obsidian");
  await page.getByRole("button", { name: /Obsidian/ }).click();
  const vault = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Connect Obsidian" }).click();
  await (await vault).getByRole("button", { name: "Allow as demo@example.com" }).click();
  await page.getByText("It keeps itself in step with Study.").waitFor();
  await page.getByRole("button", { name: "Tolv: Read" }).waitFor();
  await page.getByText("This computer", { exact: true }).waitFor();
  expect(readFileSync(globSync(join(keep, "**/Sunday.md"))[0]!, "utf8")).toContain("The tide turns");
});
