import { expect, test } from "vitest";
import { startApplication, userFolder } from "./support/application.ts";
import { homeForTest } from "./support/simulated-home.ts";

test("a conversation gets a window of its own by a double click, until the sign-out", async () => {
  const home = await homeForTest();
  const application = await startApplication(userFolder(), home.settings);
  const page = await application.page();
  await page.getByRole("button", { name: "Use a password instead" }).click();
  await page.getByRole("textbox", { name: "E-mail" }).fill("demo@example.com");
  await page.getByRole("textbox", { name: "Password" }).fill("tolv-demo-1");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Agree and continue" }).click();

  const opened = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Weekend at the lake", exact: true }).dblclick();
  const chat = await opened;
  await chat.getByRole("heading", { name: "Weekend at the lake" }).waitFor();
  await chat.getByRole("textbox").fill("Hello from here");
  await chat.keyboard.press("Enter");
  await chat.getByText("You said: Hello from here").waitFor();

  const closed = chat.waitForEvent("close");
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await closed;
  expect(page.isClosed()).toBe(false);
});
