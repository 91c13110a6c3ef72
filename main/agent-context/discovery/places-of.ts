import { execFile } from "node:child_process";
import { isAbsolute } from "node:path";
import { promisify } from "node:util";
import { InTurn } from "#shared/in-turn.ts";
import { places, readJson, text } from "#shared/readers.ts";
import { waitAtMost } from "#shared/within-time.ts";

const PATIENCE_MS = 5000;
const SCRIPT = `for (const folder of process.argv.slice(1))
  require("node:fs").realpath.native(folder, (_, place = folder) => console.log(JSON.stringify([folder, place])));`;

const looks = new InTurn();

/**
 * Folders with the place to which links lead on the way there, as far as that can be told in time. Whoever asks a lost
 * network drive stands still, and couldn't even quit. So that isn't this process.
 */
export async function placesOf(folders: readonly string[]): Promise<[folder: string, place: string][]> {
  const asked = folders.filter((folder) => isAbsolute(folder));
  if (!asked.length) return [];
  let told = "";
  let isLate = false;
  const ask = async () => {
    if (isLate) return;
    const options = { timeout: PATIENCE_MS, killSignal: "SIGKILL", windowsHide: true } as const;
    const telling = promisify(execFile)(process.execPath, ["-e", SCRIPT, ...asked], options);
    telling.child.stdout?.on("data", (more: string) => (told += more));
    await telling;
  };
  // One that waits for a drive can't always be ended. What it has told of other folders counts, and who asks the same
  // starts no other one.
  await waitAtMost(PATIENCE_MS, looks.run(JSON.stringify(asked), ask)).catch(() => {});
  isLate = true;
  const pair = places(text(32_768), text(32_768));
  return told.split("\n").flatMap((line) => {
    const found = readJson(line, pair);
    return found ? [found] : [];
  });
}
