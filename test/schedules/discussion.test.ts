import { expect, test } from "vitest";
import { composerOf } from "../support/sign-in.ts";
import { chatPage } from "../support/chat-page.ts";

test("a task is talked about beside it, and the talk keeps its width and its draft", async () => {
  const { page } = await chatPage({ agents: [{ id: "main", name: "Tolv", isMain: true }] });
  await page.getByRole("button", { name: "Schedules" }).click();
  const open = async (name: string) => {
    await page.getByRole("main").getByRole("button", { name, exact: true }).first().click();
    await page.getByRole("button", { name: "Talk it over" }).click();
    return page.getByRole("complementary", { name });
  };
  const talk = await open("What the day holds");
  const composer = composerOf(page);
  await composer.fill("Why did it fail?");
  await talk.getByRole("separator").press("ArrowLeft");
  const width = (await talk.boundingBox())?.width;
  await page.getByRole("button", { name: "Close the chat" }).click();
  await page.getByRole("button", { name: "Talk it over" }).click();
  await expect
    .poll(async () => (await composer.textContent()) || (await composer.inputValue()))
    .toBe("Why did it fail?");
  expect((await talk.boundingBox())?.width).toBe(width);
  await page.getByRole("button", { name: "Close the chat" }).click();

  // A task that has no conversation of its own gets one when it is wanted.
  const other = await open("Letters that were scanned");
  await other.getByRole("button", { name: "Begin the chat" }).click();
  await composer.fill("Which letters?");
});
