import type { Route } from "playwright-core";
import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";
import { keptEntries } from "#test/support/kept-entries.ts";
import { microphone } from "#test/support/microphone.ts";

test("what is said follows what is written; a refused microphone says what to do", async () => {
  const { page, composer, home } = await chatPage({});
  const kept = async () => (await keptEntries(page)).length;
  await composer.fill("For Friday:");
  await page.evaluate(microphone, false);
  await page.getByRole("button", { name: "Dictate" }).click();
  await page.getByText("The microphone is blocked.").waitFor();
  await page.locator("button[aria-label='Dictate']:focus").waitFor();

  await page.evaluate(microphone, true);
  await page.getByRole("button", { name: "Dictate" }).click();
  await page.getByRole("status").getByText("Listening").waitFor();
  await page.getByRole("button", { name: "Stop listening" }).click();
  await expect.poll(() => composer.inputValue()).toBe("For Friday: Put milk on the shopping list.");
  await page.locator("[data-chat-composer]:focus").waitFor();

  // What has been said when the page goes is written by the next one, as soon as there is a network.
  await composer.fill("For Saturday:");
  await page.getByRole("button", { name: "Dictate" }).click();
  await expect.poll(kept).toBeGreaterThan(1);
  home.clouds.Global.fail("POST /ai/v1/audio/transcriptions", { code: "unavailable", reason: "BUSY" });
  const refused = home.world.journal.next(({ path }) => path === "/ai/v1/audio/transcriptions");
  await page.reload();
  await refused;
  await page.evaluate(() => dispatchEvent(new Event("online")));
  await expect.poll(() => composer.inputValue()).toBe("For Saturday: Put milk on the shopping list.");
  await expect.poll(kept).toBe(1);

  // Who closes the notice of words that couldn't be written doesn't want them any more.
  home.clouds.Global.fail("POST /ai/v1/audio/transcriptions", { code: "unavailable", reason: "BUSY" });
  await page.evaluate(microphone, true);
  await page.getByRole("button", { name: "Dictate" }).click();
  await expect.poll(kept).toBeGreaterThan(1);
  await page.getByRole("button", { name: "Stop listening" }).click();
  await page.locator("[data-sonner-toast]").getByText("Couldn’t write down what you said.").waitFor();
  await page.locator("[data-close-button]").click();
  await expect.poll(kept).toBe(1);

  // Who speaks on while the chat is being made is heard to the end, and finds the words there.
  const asked = Promise.withResolvers<Route>();
  await page.route(/agents\/main\/sessions$/, (route) =>
    route.request().method() === "POST" ? asked.resolve(route) : route.continue(),
  );
  await composer.press("Enter");
  const request = await asked.promise;
  await page.getByRole("button", { name: "Dictate" }).click();
  await page.getByRole("status").getByText("Listening").waitFor();
  await request.continue();
  await page.getByText("You said: For Saturday").waitFor();
  await page.getByRole("button", { name: "Stop listening" }).click();
  await expect.poll(() => composer.inputValue()).toBe("Put milk on the shopping list.");
});

test("dictated words stand there once, also when the disk doesn't let go of their recording", async () => {
  const { page, composer } = await chatPage({});
  // Beside the texts, the browser's database has what is being dictated.
  const kept = async () => (await keptEntries(page)).length;
  await page.evaluate(() => {
    IDBObjectStore.prototype.delete = () => {
      throw new DOMException("full", "QuotaExceededError");
    };
  });
  await page.evaluate(microphone, true);
  await page.getByRole("button", { name: "Dictate" }).click();
  await expect.poll(kept).toBeGreaterThan(1);
  await page.getByRole("button", { name: "Stop listening" }).click();
  await expect.poll(() => composer.inputValue()).toBe("Put milk on the shopping list.");
  await page.reload();
  await expect.poll(kept).toBe(1);
  await expect.poll(() => composer.inputValue()).toBe("Put milk on the shopping list.");
});
