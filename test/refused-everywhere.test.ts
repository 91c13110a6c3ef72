import { expect, test } from "vitest";
import { chatPage } from "./support/chat-page.ts";

const agents = [{ id: "main", name: "Tolv", isMain: true }];

test("a cloud service that refuses every token has a page that says so, and everybody stays signed in", async () => {
  const { home, page, composer } = await chatPage({ agents, turns: [{ steps: [{ say: "Good morning." }] }] });
  const refused = { status: 401, json: { code: 401, message: "unauthorized" } };
  home.world.refuses = ({ path }) =>
    /^\/(v1\/api\/notifications|agent\/v1\/api\/connectors)/.test(path) ? refused : undefined;
  await page.reload();
  await page.getByRole("button", { name: /^Notifications/ }).click();
  await page.getByText("Couldn’t load your notifications.").waitFor();
  await page.keyboard.press("Escape");
  await page.evaluate(() => void (location.hash = "#/workspace/chat?settings=connectors"));
  await page.getByRole("button", { name: "Try again" }).first().waitFor();
  await page.keyboard.press("Escape");
  await composer.fill("Hello");
  await composer.press("Enter");
  await page.getByText("Good morning.").waitFor();
  expect(await page.getByText("Please sign in again").count()).toBe(0);
});
