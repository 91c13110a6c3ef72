import type { HomeOptions } from "#sim/home.ts";
import { startApplication, userFolder } from "./application.ts";
import { homeForTest } from "./simulated-home.ts";

/** The application beside a simulated home, with the home's user signed in. */
export async function signedInApplication(options: HomeOptions = {}) {
  const home = await homeForTest(options);
  const application = await startApplication(userFolder(), home.settings);
  const page = await application.page();
  await page.getByRole("button", { name: "Use a password instead" }).click();
  await page.getByRole("textbox", { name: "E-mail" }).fill("demo@example.com");
  await page.getByRole("textbox", { name: "Password" }).fill("tolv-demo-1");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Agree and continue" }).click();
  await page.getByRole("button", { name: "Robin Vale" }).waitFor();
  const signOut = async () => {
    await page.getByRole("button", { name: "Robin Vale" }).click();
    await page.getByRole("menuitem", { name: "Sign out" }).click();
    await page.getByRole("button", { name: "Sign out" }).click();
  };
  return { home, application, page, signOut };
}
