import type { Page } from "playwright-core";
import { checkNone } from "./report.ts";
import { FOLLOW_UP } from "./trouble.ts";
import { conversations, type Turn } from "./use.ts";

export async function open(page: Page, title: string): Promise<void> {
  await page.locator("[data-conversation]").filter({ hasText: title }).first().click();
  await page.getByRole("heading", { name: title, exact: true }).waitFor();
}

/** Each question and each end of an answer stands in its conversation once. */
export async function checkMessages(page: Page, plan: Turn[], when: string): Promise<void> {
  // Only what is in sight is drawn, so the window becomes as high as a conversation.
  await page.setViewportSize({ width: 1280, height: 20_000 });
  const wrong: string[] = [];
  for (const title of conversations) {
    const own = plan.filter(({ conversation }) => conversation === title);
    const last = own.at(-1);
    if (!last) continue;
    await open(page, title);
    await page.getByText(last.end).first().waitFor();
    const shown = (await page.locator("[data-chat-message-row]").allInnerTexts()).join("\n").replaceAll(/\s+/g, " ");
    const expected = own.flatMap(({ question, end }) => [question, end]).map((text) => [text, 1] as const);
    const hurried = own.filter(({ trouble }) => trouble === "hurry").length;
    for (const [text, times] of [...expected, [`You said: ${FOLLOW_UP}`, hurried] as const]) {
      const found = shown.split(text).length - 1;
      if (found !== times) wrong.push(`${title}: ${found} times instead of ${times}: ${text}`);
    }
  }
  checkNone(wrong, `every message once ${when}`);
}
