import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";

const saidIn = (page: Awaited<ReturnType<typeof chatPage>>["page"]) =>
  page.locator("[data-chat-message-row]").allInnerTexts();

test("a new chat turns into a conversation; what is written meanwhile waits, and leaves when the answer is done", async () => {
  const { page, composer, frames, holds } = await chatPage({
    turns: [
      { when: "tides", steps: [{ say: "High tide is at two.", holdAfter: 1, hold: "mid" }] },
      { when: "later", steps: [{ say: "Low tide is at eight." }] },
    ],
  });
  const element = await composer.elementHandle();
  await composer.fill("When are the tides?");
  await page.keyboard.press("Enter");
  await page.waitForURL(/chat\/main\?conversationId=/);
  await holds.held("mid");
  expect(frames("chat.send")).toHaveLength(1);
  expect(await element?.evaluate((one) => one === document.activeElement && one.isConnected)).toBe(true);

  // The hands never leave the keyboard.
  await page.keyboard.type("And later?");
  await page.keyboard.press("Enter");
  await page.getByRole("list", { name: "Waiting messages" }).getByText("And later?").waitFor();
  await page.keyboard.type("a draft");
  expect(frames("chat.send")).toHaveLength(1);
  holds.release("mid");
  await page.getByText("Low tide is at eight.").waitFor();
  expect(await saidIn(page)).toEqual([
    "When are the tides?",
    expect.stringContaining("High tide is at two."),
    "And later?",
    expect.stringContaining("Low tide is at eight."),
  ]);
  expect(await page.getByRole("list", { name: "Waiting messages" }).count()).toBe(0);

  await page.reload();
  await page.getByText("Low tide is at eight.").waitFor();
  expect(await composer.inputValue()).toBe("a draft");
  expect(frames("chat.send")).toHaveLength(2);
});
