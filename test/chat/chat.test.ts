import type { Route } from "playwright-core";
import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";
import { scrolled, view } from "./view.ts";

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
  const said = (await page.locator("[data-chat-message-row]").allInnerTexts()).join(" ");
  expect(said).toMatch(/are the tides\?.*tide is at two.*And later\?.*tide is at eight/s);
  expect(await page.getByRole("list", { name: "Waiting messages" }).count()).toBe(0);

  await page.reload();
  await page.getByText("Low tide is at eight.").waitFor();
  expect(await composer.inputValue()).toBe("a draft");
  expect(frames("chat.send")).toHaveLength(2);
});

test("two messages that are written faster than their chat can be made go into one, in their order", async () => {
  const { page, composer, frames } = await chatPage({});
  await composer.focus();
  await page.keyboard.type("one");
  await page.keyboard.press("Enter");
  await page.keyboard.type("two");
  await page.keyboard.press("Enter");
  await page.getByText("You said: two").waitFor();
  const sent = frames("chat.send").map((data) => (data as { content: string }).content);
  expect([sent, await page.locator("[data-conversation]").count()]).toEqual([["one", "two"], 1]);
});

test("an address that leads nowhere leads on: an unknown agent, a conversation that is gone", async () => {
  const { page, composer } = await chatPage({
    sessions: [{ agent: "main", id: "morvane:u1:main:boiler", title: "The boiler", filler: 30 }],
  });
  await page.goto("/#/workspace/chat/nobody");
  await page.getByText("This agent isn’t here").waitFor();
  await page.getByRole("button", { name: "Back" }).click();
  await page.getByRole("heading", { name: "What needs doing?" }).waitFor();

  await page.goto("/#/workspace/chat/main?conversationId=morvane%3Au1%3Amain%3Agone");
  await page.waitForURL(/conversationId=morvane%3Au1%3Amain%3Aboiler/);
  await page.getByRole("heading", { name: "The boiler" }).waitFor();
  await composer.waitFor();
});

test("a device of another version can be read, and the way to write again is offered", async () => {
  const { page, composer, frames } = await chatPage({
    device: { contractVersion: 5 },
    sessions: [{ agent: "main", id: "morvane:u1:main:boiler", title: "The boiler", filler: 3 }],
  });
  await page.getByRole("button", { name: "The boiler", exact: true }).click();
  await page.getByRole("button", { name: "Update the app" }).waitFor();
  await page.locator("[data-chat-message-row]").first().waitFor();
  await composer.focus();
  await page.keyboard.type("hello");
  await page.keyboard.press("Enter");
  expect([await composer.inputValue(), frames("chat.send")]).toEqual(["", []]);
});

test("what waits changes places by keys and by mouse; Stop stops, and the next one leaves", async () => {
  const { page, composer, frames, holds } = await chatPage({
    turns: [{ when: "story", steps: [{ say: "Once upon a time", holdAfter: 1, hold: "story" }] }],
  });
  const waiting = page.getByRole("list", { name: "Waiting messages" }).getByRole("listitem");
  const order = async () => (await waiting.allInnerTexts()).map((text) => text.split("\n")[0]);
  const grip = (text: string) => page.getByRole("button", { name: `Move “${text}”` });
  await composer.fill("a story");
  await page.keyboard.press("Enter");
  await holds.held("story");
  for (const text of ["one", "two", "three"]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
    await grip(text).waitFor();
  }
  await grip("three").focus();
  await page.keyboard.press("ArrowUp");
  await expect.poll(order).toEqual(["one", "three", "two"]);

  const [from, to] = [await grip("two").boundingBox(), await grip("one").boundingBox()];
  await page.mouse.move(from!.x + 5, from!.y + 10);
  await page.mouse.down();
  await page.mouse.move(to!.x + 5, to!.y + 5, { steps: 6 });
  await expect.poll(order).toEqual(["two", "one", "three"]);
  await page.mouse.up();

  await page.getByRole("button", { name: "Stop" }).click();
  await page.getByText("You said: three").waitFor();
  const sent = frames("chat.send").map((data) => (data as { content: string }).content);
  expect(sent).toEqual(["a story", "two", "one", "three"]);
});

test("an answer goes to the question that was asked, and Enter that ends a composed word sends nothing", async () => {
  const { page, composer, frames } = await chatPage({
    turns: [
      {
        when: "copies",
        steps: [{ approve: "Delete 312 copies?", on: { yes: [{ say: "Done." }], else: [{ say: "Kept." }] } }],
      },
    ],
  });
  await composer.fill("tidy the copies");
  await composer.dispatchEvent("keydown", { key: "Enter", code: "Enter", isComposing: true });
  await page.keyboard.press("Enter");
  await page.getByPlaceholder("Answer Tolv").fill("yes");
  await page.keyboard.press("Enter");
  await page.getByText("Done.", { exact: true }).waitFor();
  expect([frames("chat.send").length, frames("chat.answer").length]).toEqual([1, 1]);
});

test("a text that couldn't be sent is still there, with what was typed since", async () => {
  const { page, composer, frames } = await chatPage({});
  const asked = Promise.withResolvers<Route>();
  await page.route(/agents\/main\/sessions$/, (route) =>
    route.request().method() === "POST" ? asked.resolve(route) : route.continue(),
  );
  await composer.fill("buy milk");
  await page.keyboard.press("Enter");
  const request = await asked.promise;
  expect(await composer.inputValue()).toBe("");
  await page.keyboard.type("and bread");
  await request.fulfill({ status: 500 });
  await expect.poll(() => composer.inputValue()).toBe("buy milk\nand bread");
  expect(frames("chat.send")).toEqual([]);
});

test("a conversation opens at its newest message, and after a restart where one was reading", async () => {
  const { page } = await chatPage({
    sessions: [{ agent: "main", id: "morvane:u1:main:boiler", title: "The boiler", filler: 400 }],
  });
  await page.getByRole("button", { name: "The boiler", exact: true }).click();
  await page.locator("[data-chat-message-row]").last().waitFor();
  await expect.poll(async () => (await view(page)).toEnd).toBeLessThan(2);

  await page.locator("[data-chat-history]").hover();
  // Further back than the page that comes first.
  for (let turn = 0; turn < 8; turn++) {
    await page.mouse.wheel(0, -2500);
    await scrolled(page);
  }
  const before = await view(page);
  await page.reload();
  await page.locator(`[id="${before.row}"]`).waitFor();
  await expect.poll(async () => Math.abs((await view(page, before.row)).at - before.at)).toBeLessThan(2);
  await page.getByRole("button", { name: "To the newest message" }).click();
  await expect.poll(async () => (await view(page)).toEnd).toBeLessThan(2);
});

test("the steps of the last answer open where they are", async () => {
  const look = Array.from({ length: 12 }, (_, at) => ({ think: `Thought ${at}` }));
  const { page } = await chatPage({
    sessions: [
      {
        agent: "main",
        id: "morvane:u1:main:boiler",
        title: "The boiler",
        filler: 20,
        turns: [{ user: "Is it warm?", steps: [...look, { say: "It is." }] }],
      },
    ],
  });
  await page.getByRole("button", { name: "The boiler", exact: true }).click();
  const heading = page.getByRole("button", { name: /^Took/ }).last();
  await expect.poll(async () => (await view(page)).toEnd).toBeLessThan(2);
  const before = await heading.boundingBox();
  await heading.click();
  await expect.poll(async () => (await view(page)).toEnd).toBeGreaterThan(100);
  await scrolled(page);
  expect(Math.abs((await heading.boundingBox())!.y - before!.y)).toBeLessThan(2);
});
