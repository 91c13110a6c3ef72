import type { HomeOptions } from "#sim/home.ts";
import { startApplication } from "./application.ts";
import { signIn } from "./sign-in.ts";
import { homeForTest } from "./simulated-home.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The application beside a simulated home, with the home's user signed in. */
export async function signedInApplication(options: HomeOptions = {}) {
  const home = await homeForTest(options);
  const application = await startApplication(temporaryFolder(), home.settings);
  const page = await application.page();
  await signIn(page);
  const signOut = async () => {
    await page.getByRole("button", { name: "Robin Vale" }).click();
    await page.getByRole("menuitem", { name: "Sign out" }).click();
    await page.getByRole("button", { name: "Sign out" }).click();
  };
  return { home, application, page, signOut };
}
