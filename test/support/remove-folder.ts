import { rmSync } from "node:fs";

/** Also when a process that has just ended still writes into it. */
export function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  } catch (error) {
    // On Windows a file stays for as long as anybody has it open.
    if (process.platform !== "win32") throw error;
  }
}
