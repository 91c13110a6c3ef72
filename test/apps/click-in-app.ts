import type { Locator } from "playwright-core";
import { expect } from "vitest";

/** Until the picture of an app's new page is there, the browser gives clicks on it to the page around it. */
export async function clickInApp(target: Locator): Promise<void> {
  const isUnderPointer = async () => {
    // A pointer that stays where it is isn't told again.
    await target.page().mouse.move(0, 0);
    await target.hover();
    return target.evaluate((element) => element.matches(":hover"));
  };
  await expect.poll(isUnderPointer).toBe(true);
  await target.click();
}
