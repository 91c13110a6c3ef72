import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

const sidebar = (page: Page) => page.getByTestId("app-sidebar");
const introduction = (page: Page) => sidebar(page).getByText("Please introduce this app");

test("an app from the store introduces itself once, with cards for what it lacks", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("tab", { name: "All apps" }).click();
  await page
    .getByTestId("generated-app.store.bike-garage")
    .getByRole("button", { name: /^Install/ })
    .click();
  await home.world.holds.held("store bike-garage");
  // The device has taken the note that the introduction was said, and its answer gets lost.
  device.fail("PUT /api/v1/apps/bike-garage/guide", "lost-answer");
  home.world.holds.release("store bike-garage");
  await introduction(page).waitFor();
  await sidebar(page).getByText("It works best with your errands").waitFor();
  // The agent has offered the errands, and the client adds what it left out.
  await sidebar(page).getByText("Todoist").first().waitFor();
  await sidebar(page).getByText("Telegram").first().waitFor();

  await sidebar(page).getByRole("button", { name: "Close the chat" }).click();
  await page.reload();
  await page.getByRole("button", { name: "Open the chat" }).click();
  await introduction(page).waitFor();
  await sidebar(page).getByText("Telegram").first().waitFor();
  await page.getByRole("button", { name: "New chat", exact: true }).first().waitFor();
  expect(await introduction(page).count()).toBe(1);
  const said = home.world.journal.entries.filter(({ frame }) =>
    JSON.stringify(frame ?? "").includes("introduce this app"),
  );
  expect(said).toHaveLength(1);

  // Other apps never speak first.
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByTestId("generated-app.notes").getByRole("button", { name: "Open Notes" }).click();
  await page.frameLocator('iframe[title="Notes"]').getByLabel("Text").waitFor();
  expect(await sidebar(page).count()).toBe(0);
});
