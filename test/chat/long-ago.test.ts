import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";

test("a message from long ago is found, and stands in the middle of the view", async () => {
  const key = { user: "Where is the golden key?", steps: [{ say: "Under the third flower pot." }] };
  const since = Array.from({ length: 300 }, (_, at) => ({ user: `Question ${at}`, steps: [{ say: `Answer ${at}` }] }));
  const before = since.slice(0, 40);
  const { page } = await chatPage({
    sessions: [{ agent: "main", id: "morvane:u1:main:log", title: "Household", turns: [...before, key, ...since] }],
  });
  await page.getByRole("button", { name: "Household", exact: true }).click();
  await page.getByText("Answer 299").waitFor();

  await page.getByRole("button", { name: "Search chats" }).click();
  await page.keyboard.type("golden key");
  await page.getByRole("list", { name: "Chats found" }).getByRole("button").click();
  const found = page.locator("[data-chat-message-row]", { hasText: "golden key" });
  const distance = async () => {
    const [row, view] = await Promise.all([found.boundingBox(), page.locator("[data-chat-history]").boundingBox()]);
    return row && view ? Math.abs(row.y + row.height / 2 - view.y - view.height / 2) : Infinity;
  };
  await expect.poll(distance).toBeLessThan(60);
});
