import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { HomeOptions } from "#sim/home.ts";
import { startApplication } from "./application.ts";
import { signIn } from "./sign-in.ts";
import { homeForTest } from "./simulated-home.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** The application beside a simulated home, with the home's user signed in. */
export async function signedInApplication(
  options: HomeOptions = {},
  environment: Record<string, string> = {},
  headless = true,
) {
  const home = await homeForTest(options);
  const folder = temporaryFolder();
  // In place of the program by which a Linux desktop opens addresses.
  const opened = join(folder, "opened");
  writeFileSync(join(folder, "xdg-open"), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`, { mode: 0o755 });
  // With a display the application enters itself as the one that opens its addresses: not for the user of this computer.
  const own = headless ? {} : { XDG_DATA_HOME: join(folder, "data"), XDG_CONFIG_HOME: join(folder, "config") };
  const settings = {
    ...home.settings,
    ...own,
    ...environment,
    PATH: [folder, environment["PATH"] ?? process.env["PATH"]].join(delimiter),
  };
  const application = await startApplication(folder, settings, headless);
  const page = await signIn(await application.page());
  const signOut = async () => {
    await page.getByRole("button", { name: "Robin Vale" }).click();
    await page.getByRole("menuitem", { name: "Sign out" }).click();
    await page.getByRole("button", { name: "Sign out" }).click();
  };
  /** Addresses that the application has handed to the system. */
  const openedOutside = () =>
    existsSync(opened)
      ? readFileSync(opened, "utf8")
          .split("\n")
          .filter((address) => address !== "")
      : [];
  /** The application begins again on the same computer. */
  const startAgain = async () => {
    await application.end();
    const next = await startApplication(folder, settings, headless);
    return { application: next, page: await next.page() };
  };
  return { home, folder, application, page, signOut, openedOutside, startAgain };
}
