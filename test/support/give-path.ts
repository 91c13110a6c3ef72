import type { Page } from "playwright-core";

/** The user drops a file or folder of this computer into the application: from then on its page may send it. */
export async function givePath(page: Page, path: string): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const expression = "globalThis.dropped = Object.assign(document.createElement('input'), { type: 'file' })";
  const { result } = await session.send("Runtime.evaluate", { expression });
  await session.send("DOM.setFileInputFiles", { files: [path], objectId: result.objectId! });
  await page.evaluate(() => {
    const { dropped } = globalThis as unknown as { dropped: HTMLInputElement };
    globalThis.desktop?.files?.getPathForFile?.(dropped.files![0]!);
  });
  await session.detach();
}
