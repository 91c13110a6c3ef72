import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { until } from "../support/until.ts";

test("files that are dropped on a folder of the tree go there, whatever becomes of the page", async () => {
  const keep = temporaryFolder();
  const { home, page } = await signedInApplication({ keep });
  const sn = home.ready.devices[0]?.sn ?? "";
  const device = (...names: string[]) => join(keep, "files", sn, "data/user", ...names);
  const here = temporaryFolder();
  await writeFile(join(here, "Note.md"), "from here");
  await mkdir(device("Taxes"), { recursive: true });
  await writeFile(device("Taxes/Note.md"), "was there");

  await page.evaluate(() => (location.hash = "#/workspace/files"));
  const row = (name: string) => page.getByRole("treeitem", { name, exact: true });
  await row("Taxes").waitFor();
  // The browser tells where a file lies only of one that the user has given it.
  await page.evaluate(() =>
    document.body.append(Object.assign(document.createElement("input"), { type: "file", id: "given" })),
  );
  await page.locator("#given").setInputFiles(join(here, "Note.md"));
  const dropped = await page.evaluateHandle(() => {
    const transfer = new DataTransfer();
    transfer.items.add(document.querySelector<HTMLInputElement>("#given")!.files![0]!);
    return transfer;
  });
  for (const event of ["dragover", "drop"]) await row("Taxes").dispatchEvent(event, { dataTransfer: dropped });
  await page.getByRole("button", { name: "Keep both" }).click();
  await row("Note (1).md").waitFor();
  await until(() =>
    readFile(device("Taxes/Note (1).md"), "utf8").then(
      (text) => text === "from here",
      () => false,
    ),
  );
  expect(await readFile(device("Taxes/Note.md"), "utf8")).toBe("was there");
});
