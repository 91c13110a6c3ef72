import type { Page } from "playwright-core";
import { demoScenario } from "#sim/device/scenario/demo.ts";
import type { HomeOptions } from "#sim/home.ts";
import { composerOf, enterCode, enterWithoutServices, signIn } from "../support/sign-in.ts";

/** Who sees a screen: each of them has an application and a home of their own. */
export type Audience = {
  enter: (page: Page) => Promise<unknown>;
  options?: HomeOptions;
  settings?: Record<string, string>;
  /** What the application speaks, whatever was asked for. */
  language?: string;
  /** Each screen begins where the one before has ended. */
  inOrder?: true;
  /** The host has a display, on which it can ask. */
  onScreen?: true;
};

async function signInInChina(page: Page): Promise<void> {
  await page.evaluate(() => localStorage.setItem("morvane_region", "CN"));
  await page.reload();
  await enterCode(page, "13800000000");
  await composerOf(page).waitFor();
}

const team = [
  ...(demoScenario.agents ?? []),
  ...["Ledger", "Chef", "Tutor"].map((name) => ({ id: name.toLowerCase(), name })),
];

export const audiences = {
  usual: { enter: signIn },
  "signed out": { enter: async () => {}, inOrder: true },
  new: { enter: enterWithoutServices, options: { isNew: true }, inOrder: true },
  "in China": { enter: signInInChina, language: "zh-CN" },
  "with a display": { enter: signIn, onScreen: true, settings: { MORVANE_DESKTOP_SYSTEM: "darwin" } },
  // Its picture takes a minute where there is no graphics card.
  "in the office": { enter: signIn, options: { scenario: { ...demoScenario, agents: team } }, inOrder: true },
} satisfies Record<string, Audience>;
