import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startApplication } from "../support/application.ts";
import { filesWith } from "../support/files-with.ts";
import { qrOn } from "../support/read-qr.ts";
import { signIn } from "../support/sign-in.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const open = (page: Page, settings: string) =>
  page.evaluate((settings) => void (location.hash = `#/workspace/chat?settings=${settings}`), settings);

async function proveWith(page: Page, password: string) {
  await page.getByRole("textbox", { name: "Your password" }).fill(password);
  await page.keyboard.press("Enter");
}

test("an authenticator and a new password are needed from then on, nobody else stays signed in, and no secret is left on the computer", async () => {
  const [home, folder] = [await homeForTest(), temporaryFolder()];
  const application = await startApplication(folder, home.settings);
  const page = await signIn(await application.page());
  const cloud = home.clouds.Global;
  const elsewhere = cloud.sessionsOf("demo@example.com").length - 1;

  await open(page, "two-factor");
  await page.getByRole("button", { name: "Turn on" }).click();
  await proveWith(page, "tolv-demo-1");
  const code = page.getByRole("img", { name: /^Scan this/ });
  await code.waitFor();
  const scanned = await qrOn(code);
  const shown = await (await fetch(`${home.ready.phone}?${new URLSearchParams({ code: scanned }).toString()}`)).text();
  const digits = />(\d{6})</.exec(shown)?.[1] ?? "";
  await page.getByRole("textbox", { name: /^Code that/ }).fill(`${digits.slice(0, 3)} ${digits.slice(3)}`);
  await page.getByText("Save these codes").waitFor();
  const backup = await page.getByRole("listitem").allInnerTexts();
  const codes = backup.filter((text) => /^[\dA-F]{10}$/.test(text));
  await page.getByRole("button", { name: "Close", exact: true }).click();
  await page.getByRole("button", { name: "Back to the codes" }).click();
  await page.getByRole("button", { name: /saved them/ }).click();
  await page.getByText("Two-step sign-in is on").waitFor();

  await open(page, "password");
  await page.getByRole("button", { name: "With your password" }).click();
  await proveWith(page, "tolv-demo-1");
  await page.getByRole("textbox", { name: "New password" }).fill("marked-secret-7");
  await page.getByRole("textbox", { name: "Repeat password" }).fill("marked-secret-7");
  await page.keyboard.press("Enter");
  await page.getByText("You’re signed out everywhere else.").waitFor();
  expect([codes.length, elsewhere, cloud.sessionsOf("demo@example.com").length]).toEqual([10, 3, 1]);

  await page.getByRole("button", { name: "Done" }).click();
  await page.getByRole("button", { name: "Close", exact: true }).click();
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Use a password instead" }).click();
  await page.getByRole("textbox", { name: "Email" }).fill("demo@example.com");
  await page.getByRole("textbox", { name: "Password" }).fill("marked-secret-7");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Use a backup code" }).click();
  await page.getByRole("textbox", { name: "Backup code" }).fill(codes[0]?.toLowerCase() ?? "");
  await page.keyboard.press("Enter");
  await page.waitForURL(/#\/workspace\/chat$/);
  expect(cloud.account("demo@example.com")?.backupCodes).toHaveLength(9);

  const secrets = ["marked-secret-7", "tolv-demo-1", URL.parse(scanned)?.searchParams.get("secret") ?? "", ...codes];
  const told = JSON.stringify(home.world.journal.entries) + application.log();
  await application.end();
  expect([secrets.filter((secret) => told.includes(secret)), await filesWith(folder, secrets)]).toEqual([[], []]);
});
