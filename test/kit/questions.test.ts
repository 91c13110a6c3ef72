import { expect, test } from "vitest";
import { componentPage, openProfile } from "../support/pages.ts";

test("while a question fades out, keys belong to the page again, and to whatever follows from the answer", async () => {
  const page = await (await openProfile({ reducedMotion: "no-preference" })).newPage();
  await page.goto(componentPage("test/kit/questions-page.tsx"));
  const focused = () =>
    expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent));
  const question = page.locator("[role=alertdialog]");
  const answer = (name: string) => question.getByRole("button", { name }).click();
  await page.getByRole("button", { name: "second" }).focus();
  // It fades for as long as the test needs.
  const slow = await page.addStyleTag({ content: "[role=alertdialog] { animation-duration: 1000s !important }" });
  await page.keyboard.press("Enter");
  await focused().toBe("No");
  await page.keyboard.press("Enter");
  await focused().toBe("second");
  expect(await question.getAttribute("data-state")).toBe("closed");
  // Asked again before it has gone.
  await page.keyboard.press("Enter");
  await focused().toBe("No");
  await slow.evaluate((style) => (style as HTMLElement).remove());

  await answer("Yes");
  await focused().toBe("third");
  await question.waitFor({ state: "detached" });
  await focused().toBe("third");
  await page.keyboard.press("Enter");
  await focused().toBe("No");
  await answer("Why");
  await focused().toBe("answer");
  await question.waitFor({ state: "detached" });
  await focused().toBe("answer");
  await page.keyboard.press("Escape");
  await focused().toBe("third");
});
