import { createHash, randomBytes } from "node:crypto";
import { createReadStream, mkdtempSync } from "node:fs";
import { appendFile, mkdir, open, readdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { pipeline } from "node:stream/promises";
import { setTimeout as pause } from "node:timers/promises";
import { SAME_NAME_MODES } from "#shared/device-files.ts";
import { hereOf, missingOf } from "#shared/transfer/account.ts";
import { isTerminal, SIDECAR_STATUS, type SidecarTaskView } from "#shared/transfer/sidecar-protocol.ts";
import type { DeviceFault } from "#sim/device/faults.ts";
import { TestClient } from "#sim/device/test-client.ts";
import { openTransfers } from "#test/support/open-transfers.ts";
import { removeFolder } from "#test/support/remove-folder.ts";
import { type Random, randomFrom } from "#shared/random.ts";

const KB = 1024;
const MB = KB * KB;
const NAMES = ["notes.txt", "图片 夏天.jpg", "Ελλάδα é.mov", "ملف.pdf", "a'b\"c &%20+#?.bin", ".hidden", "no ending"];
const SIZES = [0, 1, 300, 4 * KB, 4 * KB, 256 * KB, 256 * KB + 1, 3 * MB, 33 * MB, 90 * MB];
const REQUESTS = [
  "POST /api/v1/file/upload",
  "GET /api/v1/file/upload",
  "GET /api/v1/file/view",
  "POST /api/v1/file/list",
];
/** What still goes wrong is tried again so often. */
const PATIENCE = 40;

const faultOf = (random: Random): DeviceFault => {
  const faults: DeviceFault[] = [
    "reset",
    "lost-answer",
    "reject-before-execution",
    { cutIntakeAfter: 1 + random(20 * MB) },
    { cutAfter: 1 + random(20 * MB) },
    { status: 503 },
  ];
  return faults[random(faults.length)] as DeviceFault;
};

async function digestOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(path), hash);
  return hash.digest("hex");
}

/** Every file below a folder with its digest. */
async function contentOf(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
  const digests = await Promise.all(files.map(async (file) => [relative(folder, file), await digestOf(file)] as const));
  return Object.fromEntries(digests.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}

async function fill(folder: string, random: Random): Promise<void> {
  const count = random(20) === 0 ? 5000 : 1 + random(12);
  for (let at = 0; at < count; at++) {
    const size = count > 100 ? random(2 * KB) : (SIZES[random(SIZES.length)] ?? 0);
    const path = join(
      folder,
      ...Array.from({ length: random(3) }, () => `folder ${random(3)}`),
      `${at} ${NAMES[random(NAMES.length)]}`,
    );
    await mkdir(dirname(path), { recursive: true });
    const begin = randomBytes(Math.min(size, 64));
    await writeFile(path, begin);
    if (size <= begin.length) continue;
    // Long files are mostly holes; what is cut or doubled shows all the same.
    const file = await open(path, "r+");
    await file.truncate(size);
    await file.write(randomBytes(8), 0, 8, size - 8);
    await file.close();
  }
}

/**
 * A recording while it is made, then a folder go to a device, and the folder comes back, while lines are cut, answers
 * lost, tokens ended, tasks paused and the process killed.
 * Answers what isn't the same on both sides at the end.
 */
export async function playTransfers(
  seed: number,
  print: (line: string) => void = () => {},
): Promise<string | undefined> {
  const random = randomFrom(seed);
  const root = mkdtempSync(join(tmpdir(), "mix-"));
  const [here, there, back, data] = ["here", "there", "back", "data"].map((name) => join(root, name)) as [
    string,
    string,
    string,
    string,
  ];
  for (const folder of [join(here, "all"), there, back]) await mkdir(folder, { recursive: true });
  await fill(join(here, "all"), random);
  const client = await TestClient.start({ sn: `MIX${process.pid}`, files: there });
  let transfers = await openTransfers(data, client);
  try {
    /** Answers unless the task has ended well. `seal` says that a growing file has come to its end. */
    const bring = async (method: string, params: object, seal?: (id: string) => Promise<unknown>) => {
      const id = await transfers.enqueue(method, { mode: SAME_NAME_MODES.keep_both, ...params });
      for (let go = 0; go < PATIENCE; go++) {
        const trouble = random(go < 8 ? 6 : 1);
        if (trouble > 0) client.device.fail(REQUESTS[random(REQUESTS.length)] ?? "", faultOf(random));
        if (trouble === 4) await pause(random(300));
        if (trouble === 4) {
          print(`${go}: killed`);
          process.kill(transfers.manager.running!.pid, "SIGKILL");
          await transfers.manager.shutdown();
          transfers = await openTransfers(data, client);
        }
        if (trouble === 5) {
          await pause(random(100));
          print(`${go}: paused`);
          await transfers.manager.call("task.pause", { taskId: id });
        }
        await seal?.(id);
        const { tasks } = (await transfers.manager.call("task.list")) as { tasks: SidecarTaskView[] };
        for (const task of tasks) transfers.views.set(task.id, task);
        const rests = ({ status }: SidecarTaskView) => isTerminal(status) || status === SIDECAR_STATUS.Pause;
        const { status, errorCode, errorPath, fileCount, account } = await transfers.until(id, rests);
        print(`${go}: ${status} ${errorCode} ${errorPath}`);
        const isSumRight = account && hereOf(account) + missingOf(account) === fileCount;
        if (!isSumRight || (status === SIDECAR_STATUS.Finish && missingOf(account) > 0))
          return `of ${fileCount} files the account says ${JSON.stringify(account)}`;
        if (status === SIDECAR_STATUS.Finish) return undefined;
        await transfers.manager.call("task.retry", { taskId: id, ...transfers.bound });
      }
      return `${method} never ended`;
    };
    const talk = join(here, "all", "talk.m4a");
    const record = async () => {
      for (let at = 0; at < 20; at++) {
        await appendFile(talk, randomBytes(random(MB)));
        await pause(random(20));
      }
    };
    const recorded = record();
    const seal = async (taskId: string) => {
      await recorded;
      await transfers.manager.call("upload.finish", { taskId });
    };
    const growing = { path: talk, rel: "talk.m4a", taskKey: "talk", growing: true };
    const wrong =
      (await bring("upload.enqueue", { targetPath: "/", tickMs: 50, entries: [growing] }, seal)) ??
      (await bring("upload.enqueue", { targetPath: "/", sources: [join(here, "all")] })) ??
      (await bring("download.enqueue", { localDir: back, sources: [{ path: "/all", isDirectory: true }] }));
    if (wrong) return wrong;
    const expected = await contentOf(join(here, "all"));
    if ((await digestOf(join(there, "talk.m4a"))) !== expected["talk.m4a"]) return "the recording differs";
    for (const [side, folder] of Object.entries({ device: join(there, "all"), computer: join(back, "all") })) {
      const found = await contentOf(folder);
      const names = new Set([...Object.keys(expected), ...Object.keys(found)]);
      const other = [...names].filter((name) => expected[name] !== found[name]);
      if (other.length) return `${other.length} files differ on the ${side}: ${other.slice(0, 3).join(", ")}`;
    }
    return undefined;
  } finally {
    await transfers.manager.shutdown();
    await client.close();
    removeFolder(root);
  }
}
