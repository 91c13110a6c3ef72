import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("a reminder is seen at its time while the user looks at something else, and leads to its chat", async () => {
  const turns = [{ when: "what the day holds", repeat: true, steps: [{ say: "Take the bread out of the oven." }] }];
  const { home, page } = await chatPage({ turns });
  const { schedules } = home.devices[0]!;
  await page.getByRole("button", { name: "Schedules" }).click();
  await page.getByRole("tab", { name: "Runs" }).waitFor();
  await schedules.run(schedules.find("main", "day")!);
  const notice = page.locator("[data-sonner-toast]").filter({ hasText: "Take the bread out of the oven" });
  await notice.getByRole("button", { name: "Open" }).click();
  await page.getByRole("article").getByText("Take the bread out of the oven.").waitFor();
  expect(page.url()).toContain("conversationId=");
});
