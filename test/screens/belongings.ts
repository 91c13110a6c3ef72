import { globSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { dayOf, dayPaths } from "#main/portable-memory/journal/places.ts";
import { bringFiles } from "../support/give-path.ts";

/** Files of this computer with these names. */
export function smallFiles(folder: string, names: readonly string[]): string[] {
  const own = join(folder, "own files");
  mkdirSync(own, { recursive: true });
  return names.map((name) => {
    writeFileSync(join(own, name), name.repeat(900));
    return join(own, name);
  });
}

/** The user drops files of this computer onto the list of files. */
export async function dropFiles(page: Page, files: string[]): Promise<void> {
  await page.locator("[data-row]").first().waitFor();
  await bringFiles(page, files);
  await page.evaluate(async () => {
    const { dropped } = globalThis as unknown as { dropped: HTMLInputElement };
    const dataTransfer = new DataTransfer();
    for (const file of dropped.files!) dataTransfer.items.add(file);
    // On a folder they would go into that.
    const row = [...document.querySelectorAll("[data-row]")].at(-1)!;
    for (const name of ["dragenter", "dragover", "drop"]) {
      row.dispatchEvent(new DragEvent(name, { dataTransfer, bubbles: true, cancelable: true }));
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  });
}

const MINUTE = 60_000;
const written: [minutesAgo: number, app: string, title: string, type: string, text: string][] = [
  [
    320,
    "Browser",
    "Letters of the school",
    "wtext",
    "On Thursday the children bring a cup, a spoon and something warm.",
  ],
  [300, "Calendar", "Week 50", "wtext", "Bins out this evening. Call Mr Adler about the gutter."],
  [
    280,
    "Mail",
    "Music school",
    "wtext",
    "We would like to move Mia’s lesson to Wednesday. Is the half past three still free?",
  ],
  [200, "Browser", "Night setting of heat pumps", "copy", "Two degrees less at night save about six percent."],
  [120, "Letters", "Kitchen, second offer", "copy", "Offer 2026-1187"],
  [116, "Letters", "Kitchen, second offer", "wtext", "Stone, 3.2 m: 1 940 €, delivered in six to eight weeks."],
  [110, "Letters", "Kitchen, second offer", "wcommit", "Please offer the worktop in oak as well."],
  [20, "Chat", "Jonas", "wtext", "Me: Can you fetch Mia from swimming?\nJonas: Yes, at four. I bring bread, too."],
];

/** Some days of notes, as the memory keeps them. */
export function writeDays(folder: string): void {
  const [account] = globSync(join(folder, "portable-memory/accounts/*"));
  for (let day = 0; day < 9; day++) {
    const noon = new Date().setHours(17, 0, 0, 0) - day * 24 * 60 * MINUTE;
    const { journal } = dayPaths(account!, dayOf(noon))!;
    mkdirSync(dirname(journal), { recursive: true });
    const lines = written.map(([ago, app, title, type, text], at) =>
      JSON.stringify({ seq: at + 1, ts: noon - ago * MINUTE, type, app, title, text, device_mono: at }),
    );
    writeFileSync(journal, `${lines.join("\n")}\n`);
  }
}
