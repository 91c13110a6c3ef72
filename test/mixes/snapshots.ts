import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { randomFrom } from "#shared/random.ts";
import { TestClient } from "#sim/device/test-client.ts";
import type { Snapshot, SnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import type { Mix } from "./run.ts";

const { createSnapshotApi } = await import("#src/services/local-server/domains/snapshots.ts");
const { createLocalServerClient } = await import("#src/services/local-server/client.ts");
const { keepToken } = await import("#src/services/local-server/auth/device-tokens.ts");
const { useSnapshotStore } = await import("#src/stores/snapshots/store.ts");
const { SnapshotRestoreNotStartedError, snapshotRestoreUnconfirmedReason } =
  await import("#src/stores/snapshots/outcome.ts");

const STEPS = 25;
const HOUSE = "data/user/House";

/** Folders are damaged, kept, brought back and their snapshots deleted, while answers, power and room get lost. */
export const mix: Mix = {
  times: 40,
  play: async (seed, print) => {
    const files = await mkdtemp(join(tmpdir(), "mix-"));
    const home = await TestClient.start({ files, sn: `MIX${seed}` });
    try {
      return await play(home, files, seed, print);
    } finally {
      await home.close();
      await rm(files, { recursive: true });
    }
  },
};

/** Bytes and times of all files of a folder, by their paths. */
type Content = ReadonlyMap<string, string>;

async function contentOf(folder: string): Promise<Content> {
  const names = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const found = names
    .filter((entry) => entry.isFile())
    .map(async (entry): Promise<[string, string]> => {
      const path = join(entry.parentPath, entry.name);
      const [text, { mtimeMs }] = await Promise.all([readFile(path, "utf8"), stat(path)]);
      return [path.slice(folder.length + 1), `${text} ${Math.floor(mtimeMs)}`];
    });
  return new Map((await Promise.all(found)).toSorted(([a], [b]) => (a < b ? -1 : 1)));
}
const isSame = (a: Content | undefined, b: Content) =>
  a !== undefined && JSON.stringify([...a]) === JSON.stringify([...b]);

async function play(home: TestClient, files: string, seed: number, print: ((line: string) => void) | undefined) {
  const random = randomFrom(seed);
  const { device, world } = home;
  const client = createLocalServerClient(device.host, device.sn, device.port);
  keepToken(device.sn, home.token, Date.now() / 1000 + 3600);
  const calls = createSnapshotApi(client);
  // Nobody has to wait for the next look.
  const api: SnapshotApi = { ...calls, getTask: async (id) => (await device.quiet(), calls.getTask(id)) };
  const house = join(files, HOUSE);
  const write = async (name: string) => {
    const path = join(house, name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, `${name} ${random(1000)}`);
    await utimes(path, 1e9 + random(1e6), 1e9 + random(1e6));
  };
  const NAMES = ["Roof.txt", "Plans/Attic.txt", "Plans/Cellar/Pipes.txt", "Keys.txt"];
  for (const name of NAMES) await write(name);

  const store = useSnapshotStore.getState();
  store.reset(device.sn);
  const list = async () => (await api.listSnapshots()).items;
  const target = (await api.listTargets()).find(({ name }) => name === "House")!;
  /** What is known to lie in each snapshot. */
  const kept = new Map<string, Content>();

  const orders = (method: string) =>
    world.journal.entries.filter(
      (entry) => entry.method === method && entry.path.includes("/snapshots") && entry.executed,
    ).length;

  for (let step = 0; step < STEPS; step++) {
    for (let changes = random(3); changes > 0; changes--) {
      const name = NAMES[random(NAMES.length)]!;
      if (random(3)) await write(name);
      else await rm(join(house, name), { force: true });
    }
    const [before, there] = [await contentOf(house), await list()];
    const chosen = there[random(there.length)];
    const kind = (["capture", "restore", "restore", "file", "delete"] as const)[random(5)]!;
    if (kind !== "capture" && !chosen) continue;
    const request = {
      capture: "POST /api/v1/file/snapshot/snapshots",
      restore: `POST /api/v1/file/snapshot/snapshots/${chosen?.id}/restore`,
      file: `POST /api/v1/file/snapshot/snapshots/${chosen?.id}/restore`,
      delete: `DELETE /api/v1/file/snapshot/snapshots/${chosen?.id}`,
    }[kind];
    const trouble = (["none", "none", "reset", "lost-answer", "power", "power", "full"] as const)[random(7)]!;
    if (trouble === "reset" || trouble === "lost-answer") device.fail(request, trouble);
    if (trouble === "power") device.power.cutAfter(random(7));
    device.room = trouble === "full" ? 3 : Infinity;

    const method = kind === "delete" ? "DELETE" : "POST";
    const sent = orders(method);
    const told = await outcomeOf(() => act(api, kind, chosen, target.id, NAMES[0]!));
    device.power.cutAfter(Infinity);
    device.power.back();
    await device.quiet();
    const [after, left] = [await contentOf(house), await list()];
    const made = left.filter(({ id }) => !there.some((one) => one.id === id));
    print?.(`${step} ${kind.padEnd(8)}${trouble.padEnd(12)}${told}, ${left.length} snapshots`);

    const wrong = (what: string) => `step ${step}, ${kind} with ${trouble}, told as ${told}: ${what}`;
    if (orders(method) > sent + 1) return wrong("it was ordered twice");
    if (kind === "capture") {
      if (!isSame(before, after)) return wrong("the folder has changed");
      if (told === "done" && made.length !== 1) return wrong("there is no snapshot");
      if (told === "not done" && made.length > 0) return wrong("there is one");
      for (const { id } of made) kept.set(id, before);
    } else if (kind === "delete") {
      const isThere = left.some(({ id }) => id === chosen?.id);
      if (!isSame(before, after)) return wrong("the folder has changed");
      if ((told === "done" && isThere) || (told === "refused" && !isThere)) return wrong(`it is there: ${isThere}`);
      if (left.length < there.length - 1) return wrong("others are gone, too");
    } else {
      const then = kept.get(chosen!.id);
      const wanted = then && (kind === "restore" ? then : withOne(before, then, NAMES[0]!));
      const [isAsBefore, isAsThen] = [isSame(before, after), wanted ? isSame(wanted, after) : true];
      if (!isAsBefore && !isAsThen) return wrong("it is neither as before nor as it was then");
      if (told === "done" && !isAsThen) return wrong("it isn't as it was then");
      if ((told === "refused" || told === "not done") && !isAsBefore && trouble !== "power")
        return wrong("it has changed");
      if (told === "done" && made.length !== 1) return wrong("what was there before isn't kept");
      for (const { id } of made) kept.set(id, before);
    }
  }
  return undefined;
}

/** One file as it was, among the others as they are. */
function withOne(now: Content, then: Content, name: string): Content {
  const text = then.get(name);
  const all = [...now].filter(([path]) => path !== name);
  return new Map(
    [...all, ...(text === undefined ? [] : [[name, text] as const])].toSorted(([a], [b]) => (a < b ? -1 : 1)),
  );
}

async function act(api: SnapshotApi, kind: string, chosen: Snapshot | undefined, targetId: string, name: string) {
  const store = useSnapshotStore.getState();
  if (kind === "delete") return store.deleteSnapshotLocal(api, chosen!.id);
  if (kind !== "capture")
    return store.restoreSnapshot(
      api,
      chosen!.id,
      kind === "file" ? { granularity: "file", path: `/${name}` } : { granularity: "full" },
    );
  const task = await store.pollTaskUntilDone(api, (await api.createManualSnapshot(undefined, targetId)).taskId);
  if (task.status === "failed") throw new Error(`refused: ${task.errorMessage ?? String(task.errorCode)}`);
  return undefined;
}

/** What the user would be told. */
async function outcomeOf(work: () => Promise<unknown>): Promise<"done" | "not done" | "refused" | "unknown"> {
  try {
    await work();
    return "done";
  } catch (error) {
    if (error instanceof SnapshotRestoreNotStartedError) return "not done";
    return snapshotRestoreUnconfirmedReason(error) ? "unknown" : "refused";
  }
}
