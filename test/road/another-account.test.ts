import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";
import { ask } from "../support/sign-in.ts";

test("who signs in after somebody else finds a chat of their own, and nothing that was said or written before", async () => {
  const { home, page, signOut } = await signedInApplication();
  const { Global: cloud } = home.clouds;
  const [study, cabin] = home.devices;
  await ask(page, "Where is the golden key?");
  await page.getByText("I found nothing about").waitFor();
  await page.locator("[data-chat-composer]").fill("Under the third flower pot");
  await signOut();
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  const codes = cloud.outbox.length;

  await page.getByRole("textbox", { name: "Email" }).fill("guest@example.com");
  await page.keyboard.press("Enter");
  await expect.poll(() => cloud.outbox.length).toBeGreaterThan(codes);
  const asked = home.world.journal.entries.length;
  await page.getByRole("textbox", { name: "Code" }).fill(cloud.outbox.at(-1)?.code ?? "");
  await page.getByText("Set it up with guest@example.com").waitFor();
  cloud.unbind(cabin?.sn ?? "");
  cloud.bind("guest@example.com", cabin?.sn ?? "");
  await page.getByRole("button", { name: "Search again" }).click();
  await page.getByRole("button", { name: "Connect" }).click();
  await ask(page, "Hello, I’m new here");
  // What the last user has agreed to says nothing about this one.
  await page.getByRole("button", { name: "Allow" }).click();
  await page.getByText("without a language model").waitFor();

  const here = await page.evaluate(() => `${document.body.innerText} ${JSON.stringify(Object.entries(localStorage))}`);
  const words = ["golden key", "flower pot", "Robin Vale", "demo@example", "Weekend at the lake"];
  expect(words.filter((word) => here.includes(word))).toEqual([]);
  expect(
    home.world.journal.entries.slice(asked).filter(({ at, status }) => at === study?.sn && status === 200),
  ).toEqual([]);
});
