import { randomBytes } from "node:crypto";
import { mkdtempSync } from "node:fs";
import { mkdir, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { SAME_NAME_MODES } from "#shared/device-files.ts";
import { isAtRest, SIDECAR_STATUS, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import { type Random, randomFrom } from "#shared/random.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { openTransfers } from "#test/support/open-transfers.ts";
import { removeFolder } from "#test/support/remove-folder.ts";

const MB = 1024 * 1024;
const SIZES = [0, 300, 4096, 300_000, 3 * MB, 12 * MB];
const VIEW = "GET /api/v1/file/view";
const PATIENCE_MS = 60_000;
const pick = <T>(random: Random, from: readonly T[]): T => from[random(from.length)] as T;

/** Some files in folders, one folder without any, and what each file holds. */
async function fill(there: string, random: Random): Promise<Map<string, Buffer>> {
  const files = new Map<string, Buffer>();
  for (let at = 0; at < 12; at++) {
    const rel = ["all", ...Array.from({ length: random(3) }, () => `folder ${random(3)}`), `${at}.bin`].join("/");
    files.set(rel, randomBytes(pick(random, SIZES)));
  }
  for (const [rel, bytes] of files) {
    await mkdir(dirname(join(there, rel)), { recursive: true });
    await writeFile(join(there, rel), bytes);
  }
  await mkdir(join(there, "all/nothing"));
  return files;
}

/** What lies in the folder and isn't a whole file of the device. */
async function leftIn(folder: string, files: ReadonlyMap<string, Buffer>, isWhole: boolean): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => undefined);
  if (!entries) return ["what goes just now"];
  const left: string[] = [];
  for (const entry of entries) {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isFile()) {
      // The device's own empty folder comes with a whole download alone.
      const isEmpty = (await readdir(path).catch(() => ["gone"])).length === 0;
      if (isEmpty && !(isWhole && entry.name === "nothing")) left.push(path);
    } else {
      const bytes = await readFile(path).catch(() => undefined);
      const isKnown = bytes && [...files.values()].some((known) => known.equals(bytes));
      if (bytes && (!isKnown || path.endsWith(".part"))) left.push(path);
    }
  }
  return left;
}

/**
 * Downloads that are cancelled at any moment: while they rest, after the process was killed, while names are taken, and
 * while the drive is away on which they were to lie. Answers what they have left there.
 */
export async function playCancels(
  seed: number,
  print: (line: string) => void = () => {},
  times = 50,
): Promise<string | undefined> {
  const random = randomFrom(seed);
  const root = mkdtempSync(join(tmpdir(), "cancels-"));
  const [there, drive, data] = ["there", "drive", "data"].map((name) => join(root, name)) as [string, string, string];
  for (const folder of [there, drive]) await mkdir(folder);
  const files = await fill(there, random);
  const client = await TestClient.start({ sn: `CANCEL${process.pid}`, files: there });
  let transfers = await openTransfers(data, client);
  const startAgain = async (isKilled: boolean) => {
    if (isKilled) process.kill(transfers.manager.running!.pid, "SIGKILL");
    await transfers.manager.shutdown();
    transfers = await openTransfers(data, client);
    const { tasks } = (await transfers.manager.call("task.list")) as { tasks: SidecarTaskView[] };
    for (const task of tasks) transfers.views.set(task.id, task);
  };
  let isWhole = false;
  try {
    for (let at = 0; at < times; at++) {
      for (let slow = random(4); slow > 0; slow--) client.device.fail(VIEW, { pace: 1 + random(5) });
      const loose = [...files.keys()].slice(0, 1 + random(3)).map((rel) => ({ path: `/${rel}` }));
      const sources = random(2) ? [{ path: "/all", isDirectory: true }] : loose;
      const mode = pick(random, Object.values(SAME_NAME_MODES));
      const id = await transfers.enqueue("download.enqueue", { localDir: drive, mode, sources });
      await pause(random(60));
      const what = pick(random, ["nothing", "paused", "killed", "taken", "unplugged"] as const);
      print(`${at}: ${what}, mode ${mode}, ${sources.length} sources`);
      if (what === "paused" || what === "taken") await transfers.manager.call("task.pause", { taskId: id });
      if (what === "killed") await startAgain(true);
      if (what === "taken") {
        await transfers.until(id, ({ status }) => isAtRest(status));
        // Somebody else brings a file of that name, and the download goes on.
        const [[rel = "", bytes = Buffer.alloc(0)] = []] = files;
        const place = join(drive, sources === loose ? (rel.split("/").at(-1) ?? "") : rel);
        await mkdir(dirname(place), { recursive: true });
        await writeFile(place, bytes);
        await transfers.manager.call("task.resume", { taskId: id, ...transfers.bound }).catch(() => {});
        await pause(random(30));
      }
      if (what === "unplugged") await rename(drive, `${drive} away`);
      await transfers.manager.call("task.cancel", { taskId: id });
      const { status } = await transfers.until(id, (view) => isAtRest(view.status));
      if (status === SIDECAR_STATUS.Finish && sources !== loose) isWhole = true;
      if (status === SIDECAR_STATUS.Fail || random(2)) await transfers.manager.call("task.remove", { taskId: id });
      if (what === "unplugged") {
        // What runs has to see that it's away.
        await pause(100 + random(20));
        await rename(`${drive} away`, drive);
      }
    }
    await startAgain(false);
    let left: string[] = [];
    for (const late = Date.now() + PATIENCE_MS; Date.now() < late; await pause(50)) {
      left = await leftIn(drive, files, isWhole);
      if (!left.length) return undefined;
    }
    return `${left.length} are left: ${left.slice(0, 3).join(", ")}`;
  } finally {
    await transfers.manager.shutdown();
    await client.close();
    removeFolder(root);
  }
}
