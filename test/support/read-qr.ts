import type { Page } from "playwright-core";
import { decodeQR } from "qr/decode.js";
import { vi } from "vitest";
import { readPng } from "./read-png.ts";

/** What a phone reads when it looks at the screenshot. Fails when there is no code that it can read. */
export const readQr = (screenshot: Buffer): string => decodeQR(readPng(screenshot), { timeLimit: 5000 });

/** What a phone reads on a page or on a part of it, as soon as a code is drawn there. */
export const qrOn = (shown: Pick<Page, "screenshot">): Promise<string> =>
  vi.waitFor(async () => readQr(await shown.screenshot()), { timeout: 60_000 });
