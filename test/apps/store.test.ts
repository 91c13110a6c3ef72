import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { expectAccessible } from "../support/accessible.ts";
import { signedInApplication } from "../support/signed-in-application.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

/** An app as another device writes it into a file. */
function packageOf(slug: string, name: string): string {
  const manifest = JSON.stringify({ app: { slug, name } });
  const head = Buffer.alloc(512);
  head.write("manifest.json");
  head.write(manifest.length.toString(8).padStart(11, "0"), 124);
  const file = join(temporaryFolder(), `${slug}.qapp`);
  writeFileSync(file, gzipSync(Buffer.concat([head, Buffer.from(manifest), Buffer.alloc(4096)])));
  return file;
}

test("apps come from the store with one press and as a file, and own ones are handed in", async () => {
  const { page, home } = await signedInApplication();
  const { holds } = home.world;
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("tab", { name: "All apps" }).click();
  const soup = page.getByTestId("generated-app.store.soup-of-the-day");
  await soup.getByRole("button", { name: "Install Soup of the day" }).click();
  await soup.getByText("Installing 62%").waitFor();
  // Only the one that was asked for last opens by itself.
  await page
    .getByTestId("generated-app.store.bike-garage")
    .getByRole("button", { name: /^Install/ })
    .click();
  await holds.held("store bike-garage");
  holds.release("store soup-of-the-day");
  await page
    .getByTestId("generated-app.soup-of-the-day")
    .getByRole("button", { name: "Open Soup of the day" })
    .first()
    .waitFor();
  expect(page.url()).toMatch(/apps$/);
  holds.release("store bike-garage");
  await page.frameLocator('iframe[title="Bike garage"]').getByText("It runs since").waitFor();

  await page.getByRole("button", { name: "Apps", exact: true }).click();
  const choose = async (file: string) => {
    await page.getByLabel("Import a file").setInputFiles(file);
    await page.getByRole("dialog").getByRole("button", { name: "Add app" }).click();
  };
  await choose(packageOf("notes", "Notes of Jon"));
  await page.getByText("Notes is already on your device").waitFor();
  await page.getByRole("button", { name: "Keep both" }).click();
  await page.getByText("Notes of Jon is on your device, under a new name").waitFor();
  home.devices[0]?.fail("POST /api/v1/apps/admin/import", "lost-answer");
  await choose(packageOf("tide-table", "Tide table"));
  await page.getByText("Tide table is on your device").waitFor();
  const letter = join(temporaryFolder(), "letter.qapp");
  writeFileSync(letter, "Dear Mia, ".repeat(200));
  await choose(letter);
  await page.getByRole("dialog").getByText("Your device can’t use this file").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).last().click();
  const uploads = home.world.journal.entries.filter(({ path }) => path.endsWith("/apps/admin/import"));
  expect(uploads).toHaveLength(3);

  await page.getByRole("button", { name: "Open Pantry" }).hover();
  await page.getByRole("button", { name: "More actions for Pantry" }).click();
  await page.getByRole("menuitem", { name: "Submit to the store" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("What’s new").fill("Counts jars, too");
  await dialog.getByRole("button", { name: "Submit" }).click();
  await dialog.getByText("Please check these first.").waitFor();
  await dialog.getByRole("checkbox").check();
  await dialog.getByRole("button", { name: "Submit" }).click();
  await dialog.getByText("Handing over to the review team").waitFor();
  await dialog.getByRole("button", { name: "Close" }).last().click();
  await page.getByTestId("generated-app.pantry").getByText("Submitting").waitFor();
  await page.getByRole("button", { name: "Open Pantry" }).hover();
  await page.getByRole("button", { name: "More actions for Pantry" }).click();
  await page.getByRole("menuitem", { name: "Show progress" }).click();
  await holds.held("submitting pantry");
  // It fails after its dialog was closed, and what was written for the store is still there.
  const failed = { status: 200, json: { code: 200, data: { app: "pantry", status: "upload_failed" } } };
  home.devices[0]?.fail("GET /api/v1/apps/pantry/store-submission", failed);
  await dialog.getByRole("button", { name: "Back to the form" }).click();
  expect(await dialog.getByLabel("What’s new").inputValue()).toBe("Counts jars, too");
  await dialog.getByRole("checkbox").check();
  await dialog.getByRole("button", { name: "Submit" }).click();
  await dialog.getByText("Handing over to the review team").waitFor();
  holds.release("submitting pantry");
  await dialog.getByText("Submitted").waitFor();
  await dialog.getByRole("button", { name: "OK" }).click();
  await page.getByTestId("generated-app.pantry").getByText("Being reviewed").waitFor();
  await expectAccessible(page);

  // Who deletes an app hears that others still have it, and can take it back first.
  const deletion = async (app: string) => {
    await page.getByRole("button", { name: `Open ${app}` }).hover();
    await page.getByRole("button", { name: `More actions for ${app}` }).click();
    await page.getByRole("menuitem", { name: "Delete" }).click();
  };
  const question = page.getByRole("alertdialog", { name: "Delete this app?" });
  await deletion("Pantry");
  await question.getByText("It’s being reviewed").waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  await deletion("Household budget");
  await question.getByText("It stays in the store").waitFor();
  await question.getByRole("button", { name: "Remove from the store first" }).click();
  await page
    .getByRole("alertdialog", { name: /^Remove/ })
    .getByRole("button", { name: "Remove" })
    .click();
  await page.getByText("Removed from the store").waitFor();
  await question.getByText("It stays in the store").waitFor({ state: "detached" });
  await question.getByRole("button", { name: "Move to the recycle bin" }).waitFor();
});
