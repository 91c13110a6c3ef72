import { expect, test } from "vitest";
import { openProfile } from "../support/pages.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

test("services without another way are signed in to in a window of the application", async () => {
  const { home, application, page, openedOutside } = await signedInApplication();
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=connectors"));
  const search = page.getByRole("textbox", { name: "Search services" });
  const row = (text: string) => page.locator("[data-service]", { hasText: text }).locator("xpath=../..");

  await search.fill("nas");
  await page.getByRole("button", { name: /^Connect .NAS/ }).click();
  await row("NAS").getByText("Use the window that opened to sign in.").waitFor();
  const cloud = home.clouds.Global;
  const closed = await application.foreignPage(cloud.url);
  await closed.getByText("HTTP sign-in is not encrypted.").waitFor();
  await closed.close();
  await expect.poll(() => cloud.connecting?.status).toBe("cancelled");

  await page.getByRole("button", { name: /^Connect .NAS/ }).click();
  const nas = await application.foreignPage(cloud.url);
  await nas.getByRole("link", { name: "Continue" }).click();
  await nas.getByRole("textbox", { name: "Password" }).fill("s3cr3t-password");
  await nas.getByRole("button", { name: "Sign in" }).click();
  await page.getByText(/NAS. is connected/).waitFor();
  await row("NAS").getByText("robin").waitFor();

  await search.fill("weread");
  await page.getByRole("button", { name: /^Connect .WeRead/ }).click();
  const weRead = await application.foreignPage("https://weread.qq.com/");
  await weRead.getByRole("button", { name: "扫码登录" }).click();
  await page.getByText(/WeRead. is connected/).waitFor();

  // All others in the system's browser.
  await search.fill("trello");
  await page.getByRole("button", { name: /^Connect .Trello/ }).click();
  await expect.poll(openedOutside).toHaveLength(1);
  const trello = await (await openProfile()).newPage();
  await trello.goto(openedOutside()[0] ?? "");
  await trello.getByRole("button", { name: "Allow as Robin at work" }).click();
  await page.getByText(/Trello. is connected/).waitFor();
  await row("Trello").getByText("Robin at work").waitFor();
  expect(application.log()).not.toMatch(/s3cr3t|wr_skey|Bearer/);
});
