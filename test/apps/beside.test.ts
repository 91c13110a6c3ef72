import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { composerOf } from "../support/sign-in.ts";
import { signedInApplication } from "../support/signed-in-application.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const openBudget = async (page: Page) => {
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page
    .getByTestId("generated-app.household-budget")
    .getByRole("button", { name: "Open Household budget" })
    .click();
  const app = page.frameLocator('iframe[title="Household budget"]');
  await app.getByText("Next bills").waitFor();
  return app;
};

test("whoever wants an app changed says so beside it, and everything else stays as it was", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  const composer = composerOf(page);
  await page.getByRole("button", { name: "New chat" }).click();
  await composer.fill("A letter to the landlord");
  const app = await openBudget(page);
  const loads = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/household-budget/http/")).length;
  await page.getByRole("button", { name: "Open the chat" }).click();
  const sidebar = page.getByTestId("app-sidebar");
  await sidebar.getByText("Ask about this app").waitFor();
  const before = loads();
  const say = async (text: string) => {
    await composer.fill(text);
    await composer.press("Enter");
  };
  await say("How much is left?");
  await sidebar.getByText("Nothing has to be changed for that").waitFor();
  await page.locator("[data-desktop-module-header]").getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("menuitem", { name: "Point at something in the app" }).click();
  // The way into the app's page may be longer than the one to this click, which then chooses nothing.
  const isChosen = async () => {
    await app.getByText("Music school").click();
    return sidebar.getByText("Music school").isVisible();
  };
  await expect.poll(isChosen, { interval: 500 }).toBe(true);
  await say("Make the titles orange");
  await sidebar.getByText("Version 15 is running").waitFor();
  await expect.poll(loads).toBe(before + 1);
  const colour = () => app.getByRole("heading", { name: "December" }).evaluate((one) => getComputedStyle(one).color);
  await expect.poll(colour).toBe("rgb(255, 165, 0)");
  const sent = home.world.journal.entries.filter(({ method, path }) => method === "FRAME" && path === "/ws/chat");
  expect(JSON.stringify(sent.map(({ frame }) => frame))).toContain('"element":{"tag":"div","text":"Music school"}');

  // It is no chat like the others.
  expect(await page.getByRole("button", { name: /^(How much is left|Make the titles orange)/ }).count()).toBe(0);

  // The device begins another conversation, and the earlier one can still be read above.
  device.besideApp("household-budget").rotate("modification_done");
  await say("Thank you?");
  await composer.fill("One more thing");
  await sidebar.getByTestId("app-session-divider").waitFor();
  await sidebar.getByRole("group", { name: "From the earlier chat" }).getByText("Thank you?").waitFor();
  await expect.poll(() => composer.inputValue()).toBe("One more thing");

  await page.getByRole("tab", { name: "Details" }).click();
  await sidebar.getByRole("button", { name: /src\/style\.css/ }).click();
  await sidebar.locator('[data-line="add"]', { hasText: "color: orange" }).waitFor();
  await sidebar.getByRole("button", { name: "Close the chat" }).click();
  await page.getByRole("button", { name: "New chat" }).click();
  await expect.poll(() => composer.inputValue()).toBe("A letter to the landlord");
});

test("what is chosen in the library beside an app goes into the app’s own chat", async () => {
  const { page, home } = await signedInApplication({ keep: temporaryFolder() });
  await openBudget(page);
  await page.getByRole("button", { name: "Library", exact: true }).click();
  for (const name of ["Taxes", "School"]) {
    await page.getByRole("treeitem", { name, exact: true }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Add to the chat" }).click();
  }
  const sidebar = page.getByTestId("app-sidebar");
  for (const name of ["Taxes", "School"]) await sidebar.getByText(name, { exact: true }).waitFor();
  expect(await page.locator("[data-chat-composer]").count()).toBe(1);
  // They stand in the text, which `fill` would write over.
  await composerOf(page).press("End");
  await composerOf(page).pressSequentially("Read these");
  await composerOf(page).press("Enter");
  const sent = () => home.world.journal.entries.find(({ frame }) => JSON.stringify(frame)?.includes("Read these"));
  await expect.poll(() => JSON.stringify(sent()?.frame)).toContain('"path":"/data/user/School"');
});

test("a page that shows a chat gets no second one when something is chosen in the library beside it", async () => {
  const { page } = await signedInApplication({ keep: temporaryFolder() });
  const add = async (name: string) => {
    await page.getByRole("treeitem", { name, exact: true }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Add to the chat" }).click();
    await composerOf(page).getByText(name, { exact: true }).waitFor();
    expect(await composerOf(page).count()).toBe(1);
  };
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("button", { name: "New app" }).click();
  await page.getByRole("menuitem", { name: /agent/ }).click();
  await page.getByRole("button", { name: "Library", exact: true }).click();
  await add("Taxes");
  await page.evaluate((to) => (location.href = to), "#/workspace/meetings?meetingId=seeded-0");
  await page.getByRole("button", { name: "Ask about it" }).click();
  await composerOf(page).waitFor();
  await add("School");
});

test("what is told of a version is what the device runs", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  const budget = device.besideApp("household-budget");
  await openBudget(page);
  await page.getByRole("button", { name: "Open the chat" }).click();
  await page.getByRole("tab", { name: "Details" }).click();
  const row = (number: number) => page.getByRole("listitem").filter({ hasText: new RegExp(`^${number}`) });
  const goBack = async (number: number) => {
    await row(number).hover();
    await row(number).getByRole("button", { name: "Go back to this version" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Go back to this version" }).click();
  };
  const call = "POST /api/v1/apps/household-budget/rollback";
  device.fail(call, "lost-answer");
  await goBack(13);
  await page.getByText(/^Household budget is back to the version from/).waitFor();
  await row(13).getByText("Current").waitFor();
  expect(budget.ran).toEqual([13]);
  // An agent is faster.
  device.fail(call, { hold: "switch" });
  await goBack(14);
  await home.world.holds.held("switch");
  budget.publish("Larger numbers");
  home.world.holds.release("switch");
  await page.getByText(/has changed in the meantime/).waitFor();
  await row(15).getByText("Current").waitFor();
  expect(budget.ran).toEqual([13, 15]);

  await row(9).hover();
  await row(9).getByRole("button", { name: "Rebuild" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Rebuild" }).click();
  await page.getByText("Waiting. Ahead of it in the queue: 1.").waitFor();
  const next = () => home.world.holds.release("building household-budget");
  next();
  await home.world.holds.held("building household-budget");
  next();
  await page.getByText("Waiting for free memory: 310 MB of 512 MB.").waitFor();
  await page.getByRole("button", { name: "Close the chat" }).click();
  for (let left = 4; left > 0; left--) {
    await home.world.holds.held("building household-budget");
    next();
  }
  await page.getByRole("button", { name: "Open the chat" }).click();
  await page.getByRole("tab", { name: "Details" }).click();
  await page.getByText(/^Household budget is back to the rebuilt version from/).waitFor();
  await page.getByRole("button", { name: "Close", exact: true }).click();
  expect(budget.ran).toEqual([13, 15, 16]);

  await page.getByRole("tab", { name: "Tasks" }).click();
  await page.getByRole("button", { name: /^Read new bills/ }).click();
  budget.turnTask("read_bills");
  const runs = page
    .getByRole("listitem")
    .filter({ hasText: /^Read new bills/ })
    .getByRole("listitem");
  await runs
    .first()
    .getByText(/^Running( now)?$/)
    .waitFor();
  const count = await runs.count();
  budget.turnTask("read_bills", "The bank didn’t answer");
  await runs.first().getByText("The bank didn’t answer").waitFor();
  expect(await runs.count()).toBe(count);
});

test("an older device lacks what it lacks and nothing else, and chats that change quickly stay apart", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0] as SimulatedDevice;
  for (const part of ["sessions", "versions", "changes", "guide", "live tasks"] as const) device.lacksBeside.add(part);
  const composer = composerOf(page);
  const rail = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  await rail("New chat");
  await composer.fill("A letter to the landlord");
  await openBudget(page);
  await page.getByRole("button", { name: "Open the chat" }).click();
  await composer.fill("Larger numbers");
  await rail("Pantry");
  await page.getByRole("button", { name: "Open the chat" }).click();
  await page.getByTestId("app-sidebar").getByText("Pantry", { exact: true }).waitFor();
  await composer.fill("Smaller numbers");
  await rail("Household budget");
  await rail("Pantry");
  await expect.poll(() => composer.inputValue()).toBe("Smaller numbers");
  await rail("Household budget");
  await expect.poll(() => composer.inputValue()).toBe("Larger numbers");
  await rail("New chat");
  await expect.poll(() => composer.inputValue()).toBe("A letter to the landlord");

  await rail("Household budget");
  await page.getByRole("tab", { name: "Details" }).click();
  await page.getByRole("button", { name: /^spec\.yaml/ }).click();
  await page.getByText("title: Household budget").waitFor();
  await page.getByRole("tab", { name: "Tasks" }).click();
  await page.getByRole("button", { name: /^Read new bills/ }).waitFor();
  device.besideApp("household-budget").turnTask("read_bills");
  await page.getByText("Running now").waitFor();
});
