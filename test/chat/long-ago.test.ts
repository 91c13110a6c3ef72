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
  await page.locator("input:focus").waitFor();
  await page.keyboard.type("golden key");
  await page.getByRole("list", { name: "Chats found" }).getByRole("button").click();
  const found = page.locator("[data-chat-message-row]", { hasText: "golden key" });
  const distance = async () => {
    const [row, view] = await Promise.all([found.boundingBox(), page.locator("[data-chat-history]").boundingBox()]);
    return row && view ? Math.abs(row.y + row.height / 2 - view.y - view.height / 2) : Infinity;
  };
  await expect.poll(distance).toBeLessThan(60);
});

test("words that were searched for come into view and are marked, wherever in a long message they stand", async () => {
  const lines = (words: string) => Array.from({ length: 900 }, (_, at) => (at === 600 ? words : `Line ${at}`));
  const turns = [
    { user: lines("a silver spoon").join("\n"), steps: [{ say: lines("the **copper kettle**").join("\n\n") }] },
    ...Array.from({ length: 60 }, (_, at) => ({ user: `Question ${at}`, steps: [{ say: `Answer ${at}` }] })),
  ];
  const { page } = await chatPage({
    sessions: [{ agent: "main", id: "morvane:u1:main:log", title: "Household", turns }],
  });
  await page.getByRole("button", { name: "Search chats" }).click();
  const marked = () =>
    page.evaluate(() => {
      const view = document.querySelector("[data-chat-history]")?.getBoundingClientRect();
      const [range] = [...(CSS.highlights.get("chat-found-words-active") ?? [])] as Range[];
      const place = range?.getBoundingClientRect();
      return view && place && place.top > view.top && place.bottom < view.bottom && String(range);
    });
  const isInView = (box: { y: number } | null) => box !== null && box.y > 0 && box.y < 400;
  const places: string[] = [];
  for (const words of ["copper kettle", "silver spoon"]) {
    await page.getByPlaceholder("Search").fill(words);
    await page.getByRole("list", { name: "Chats found" }).getByRole("button", { name: words }).click();
    await expect.poll(marked).toBe(words);
    places.push(page.url());
  }

  // Who comes to it in another way, while the search is still open, reads it from its beginning.
  await page.getByPlaceholder("Search").fill("kettle");
  await page.goto(places[0]!);
  const beginning = page.locator("[data-assistant-body]").getByText("Line 0", { exact: true });
  await expect.poll(async () => isInView(await beginning.boundingBox())).toBe(true);
  expect(await marked()).toBeFalsy();
});

test("the rail shows the chat that is opened, wherever it stands in the list", async () => {
  const turns = [{ user: "Is the garage closed?", steps: [{ say: "It is." }] }];
  const sessions = Array.from({ length: 80 }, (_, at) => ({
    agent: "main",
    id: `morvane:u1:main:log${at}`,
    title: `Day ${at}`,
    turns,
  }));
  const { home, page, composer, holds } = await chatPage({ sessions });
  // Towards the lower edge of the rail its rows fade.
  const isSeen = (name: string) =>
    page.getByRole("button", { name, exact: true }).evaluate((button) => {
      const row = button.getBoundingClientRect();
      const rail = button.closest("[data-conversation-list-scroll]")!.getBoundingClientRect();
      return row.top >= rail.top && row.bottom <= rail.bottom - 24;
    });
  await page.getByRole("button", { name: "Day 0", exact: true }).waitFor();
  await page.goto("/#/workspace/chat/main?conversationId=morvane%3Au1%3Amain%3Alog79");
  await expect.poll(() => isSeen("Day 79")).toBe(true);

  // Apps that come above the list later don't push it out of view.
  home.devices[0]?.fail("GET /api/v1/apps", { hold: "apps" });
  await page.reload();
  await expect.poll(() => isSeen("Day 79")).toBe(true);
  await holds.held("apps");
  holds.release("apps");
  await page.getByRole("button", { name: "Pantry", exact: true }).waitFor();
  await expect.poll(() => isSeen("Day 79")).toBe(true);

  await page.getByRole("button", { name: "New chat", exact: true }).first().click();
  await composer.fill("Water the lemon tree");
  await page.keyboard.press("Enter");
  await expect.poll(() => isSeen("Water the lemon tree")).toBe(true);
  await page.getByText("You said: Water the lemon tree").waitFor();

  // Where it is pressed it stays, or a double click would hit two.
  const rail = page.locator("[data-conversation-list-scroll]");
  const { x, y, height } = (await rail.boundingBox())!;
  const top = () => rail.evaluate(({ scrollTop }) => scrollTop);
  const before = await top();
  await page.mouse.click(x + 40, y + height - 8);
  await page.getByRole("heading", { name: /^Day/ }).waitFor();
  expect(await top()).toBe(before);
});
