import { expect, onTestFinished } from "vitest";
import { narrowed } from "#sim/cloud/tokens.ts";
import { startHome } from "#sim/home.ts";
import type { Home, HomeOptions } from "#sim/home.ts";

/** What a freshly signed-in client of the demo account hands to a device. */
export const bearerFor = ({ clouds: { Global } }: Home, sn = ""): string =>
  narrowed(Global.signIn("demo@example.com").access_token, sn);

/** A home for one test. It closes with the test, which fails if the home was asked for something that it doesn't know. */
export async function homeForTest(options: HomeOptions = {}): Promise<Home> {
  const home = await startHome({ pace: 0, ...options });
  onTestFinished(async () => {
    await home.close();
    expect(home.world.journal.unknown).toEqual([]);
  });
  return home;
}

/** The same check for a home in another process, by the `control` address of its ready line. */
export async function expectNothingUnknown(control: string): Promise<void> {
  const log = (await (await fetch(new URL("log", control))).json()) as { unknown?: true }[];
  expect(log.filter(({ unknown }) => unknown)).toEqual([]);
}
