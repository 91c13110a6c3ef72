import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { PcAnswer, PcWish } from "#sim/device/pc-node/nodes.ts";
import { referenceOf } from "#sim/device/pc-node/play.ts";
import type { HomeOptions } from "#sim/home.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

export const SESSION = "morvane:u1:main:weekend";

/** Presses a button of a question. Who hasn't seen the end of its text can't agree to it. */
export async function agree(question: Page, name: string | RegExp): Promise<void> {
  const button = question.getByRole("button", { name });
  const read = async () => {
    for (const text of await question.locator("pre").all())
      await text.evaluate((element) => element.scrollTo(0, element.scrollHeight));
    return button.isEnabled();
  };
  await expect.poll(read).toBe(true);
  // The question goes with the press, sometimes before that has been told.
  await button.click().catch((error: unknown) => {
    if (!question.isClosed()) throw error;
  });
}

/** The application on a computer that the agents of its device reach. The host can ask only where it has a display. */
export async function connectedComputer({
  headless = true,
  environment = {},
  ...options
}: HomeOptions & { headless?: boolean; environment?: Record<string, string> } = {}) {
  const signedIn = await signedInApplication(options, environment, headless);
  const { home, application, page } = signedIn;
  const device = home.devices[0]!;
  await device.computer.connected();
  const run = (action: string, params: Record<string, unknown> = {}, wish: PcWish = {}): Promise<PcAnswer> =>
    device.computer.command(action, { session: SESSION, params, withinMs: 60_000, ...wish });
  /** The reference of what has this name on the agent's page. */
  const find = async (name: string, wish: PcWish = {}) =>
    referenceOf((await run("snapshot", {}, wish))["snapshot"] as string, name);
  const seen = new Set<Page>();
  /** A window in which the host itself asks. */
  const next = () =>
    page
      .context()
      .browser()!
      .contexts()
      .flatMap((context) => context.pages())
      .find((one) => one.url().includes("/@shell/dialogs/") && !seen.has(one));
  const question = async (): Promise<Page> => {
    await expect.poll(next).toBeTruthy();
    const found = next() as Page;
    seen.add(found);
    await found.locator("[role=option], #note:not(:empty), [role=alertdialog]").first().waitFor();
    return found;
  };
  /** Says yes to whatever the user is asked until the answer is there. */
  const allowing = async <Answer>(answer: Promise<Answer>): Promise<Answer> => {
    const asked = async (): Promise<Answer> => {
      if (next()) await agree(await question(), /^Allow/);
      const told = await Promise.race([answer, pause(100, undefined)]);
      return told ?? asked();
    };
    return asked();
  };
  return { ...signedIn, application, device, run, find, question, allowing };
}
