import type { Page } from "playwright-core";

/** The page has files of this computer in its field `dropped`. Only so they have a place there, too. */
export async function bringFiles(page: Page, files: string[]): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const expression =
    "globalThis.dropped = Object.assign(document.createElement('input'), { type: 'file', multiple: true })";
  const { result } = await session.send("Runtime.evaluate", { expression });
  await session.send("DOM.setFileInputFiles", { files, objectId: result.objectId! });
  await session.detach();
}

/** The user drops a file or folder of this computer into the application: from then on its page may send it. */
export async function givePath(page: Page, path: string): Promise<void> {
  await bringFiles(page, [path]);
  await page.evaluate(() => {
    const { dropped } = globalThis as unknown as { dropped: HTMLInputElement };
    globalThis.desktop?.files?.getPathForFile?.(dropped.files![0]!);
  });
}
