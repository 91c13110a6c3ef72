import type { ChildProcess } from "node:child_process";
import { existsSync, globSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import { fillDisk } from "#test/support/fill-disk.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";
import { readAccountConfig } from "../journal/account-config.ts";
import { JournalWriter } from "../journal/journal-writer.ts";
import { accountDir } from "../journal/places.ts";
import { startCollector } from "./collector-process.ts";
import type { SupervisorTimes } from "./collector-supervisor.ts";
import { MemoryService } from "./memory-service.ts";

/** The service with its real collector, which on a computer without a display hears nothing. */
function serve(root = temporaryFolder(), times: Partial<SupervisorTimes> = {}) {
  const logged: string[] = [];
  const collectors: ChildProcess[] = [];
  const shown: PortableMemorySnapshot[] = [];
  const service = new MemoryService({
    root,
    log: (_, message) => void logged.push(message),
    pmLog: (line) => void logged.push(line),
    fork() {
      collectors.push(startCollector((line) => void logged.push(line)));
      return collectors.at(-1)!;
    },
    emit: (snapshot) => void shown.push(snapshot),
    times: { backoffMs: [10], stop: { killAfterMs: 500, patienceMs: 60_000, drainedPatienceMs: 60_000 }, ...times },
  });
  onTestFinished(() => service.end());
  const isServing = () => until(() => service.snapshot().status === "recording");
  return { root, service, logged, shown, collectors, isServing };
}

const grantIn = (root: string) => {
  const file = join(root, "last-account.json");
  return existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as Record<string, unknown>) : undefined;
};

test("a memory is off at first, and belongs to one account that is signed in", async () => {
  const { root, service, isServing } = serve();
  await expect(service.setEnabled(true)).rejects.toThrow("account-changed");
  expect(await service.resumeForAccount(" ann ")).toMatchObject({
    accountId: "ann",
    enabled: false,
    status: "disabled",
  });
  await expect(service.resumeForAccount("../ann")).rejects.toThrow("invalid account");
  await service.resumeForAccount("ann");
  await expect(service.setEnabled(true, "bob")).rejects.toThrow("account-changed");
  // Two switches at once: the later one holds.
  const both = [service.setEnabled(true, "ann"), service.setEnabled(false, "ann"), service.setEnabled(true, "ann")];
  expect((await Promise.all(both)).at(-1)).toMatchObject({ enabled: true });
  await isServing();
  expect(grantIn(root)).toMatchObject({ accountId: "ann", enabled: true, sealed: false, sessionPid: process.pid });

  const pause = service.requestPrivacy(true);
  expect(service.snapshot()).toMatchObject({ privacy: true, capabilities: { keyboard: { reason: "paused" } } });
  await pause;
  await until(() => service.snapshot().status === "paused");
  await service.shutdownForLogout();
  expect(service.snapshot()).toMatchObject({ enabled: false, capabilities: { keyboard: { reason: "disabled" } } });
  expect([service.snapshot().accountId, service.collector.isRunning, grantIn(root)]).toEqual([
    undefined,
    false,
    undefined,
  ]);

  // Ten changes of account in a row end with the last one, and the first has kept its pause.
  await Promise.all(Array.from({ length: 10 }, (_, at) => service.resumeForAccount(at % 2 ? "bob" : "ann")));
  expect(service.snapshot()).toMatchObject({ accountId: "bob", enabled: false, privacy: false });
  expect(await service.resumeForAccount("ann")).toMatchObject({ accountId: "ann", enabled: true, privacy: true });

  // On Windows the folder above them keeps others out.
  const others = process.platform === "win32" ? 0 : 0o077;
  const modes = globSync("**/*", { cwd: root }).map((file) => statSync(join(root, file)).mode & others);
  expect([modes.length > 5, modes.every((mode) => mode === 0)]).toEqual([true, true]);
});

test("what was deleted is owed to each device that has copies, until that one has been there", async () => {
  const { root, service } = serve();
  const [study, cabin] = ["MVT0000000001", "MVT0000000002"] as const;
  const folder = accountDir(root, "ann");
  for (const sn of [study, cabin]) {
    mkdirSync(join(folder, "backup", sn), { recursive: true });
    writeFileSync(join(folder, "backup", sn, "manifest.json"), "{}");
  }
  // As it was noted when there was one debt for all devices.
  writeFileSync(join(folder, "config.json"), JSON.stringify({ backupTargetSn: study, deletionsOwed: true }));
  const owed = () => service.snapshot().deletionsOwed;
  await service.resumeForAccount("ann");
  expect([owed(), service.owesDeletions]).toEqual([[study], true]);
  await service.setBackupTarget(cabin, "ann");
  expect([owed(), service.owesDeletions]).toEqual([[study], false]);
  await service.withDeletionOwed(async () => {});
  service.deletionsAreDone();
  expect(owed()).toEqual([study]);
  await until(async () => (await readAccountConfig(root, "ann")).deletionsOwed?.join() === study);
  await service.setBackupTarget(study, "ann");
  service.deletionsAreDone();
  expect(owed()).toEqual([]);
});

/** Ends or stops the collector, and waits until the next one works. */
async function replaced({ service, isServing }: ReturnType<typeof serve>, signal: NodeJS.Signals) {
  const { pid } = service.collector;
  process.kill(pid!, signal);
  await until(() => service.collector.pid !== pid && service.collector.isRunning);
  await isServing();
}

test("whoever signs out isn't recorded any more, also when something fails that follows the memory", async () => {
  const { service, logged, isServing } = serve();
  await service.resumeForAccount("ann");
  await service.setEnabled(true);
  await isServing();
  service.onScope(() => {
    throw new Error("the backup can't end");
  });
  await service.shutdownForLogout();
  expect([service.snapshot().accountId, service.collector.isRunning]).toEqual([undefined, false]);
  expect(logged.join()).toContain("the backup can't end");
});

test("a collector that hangs is replaced", async () => {
  // Whoever looks later than twice `watchMs` has slept, or has much else to do. A busy computer needs some seconds to start
  // a collector; if it takes longer, it is replaced once more.
  const served = serve(undefined, { watchMs: 2000, silenceMs: 10_000 });
  await served.service.resumeForAccount("ann");
  await served.service.setEnabled(true);
  await served.isServing();
  // Windows lets nobody stand still.
  await replaced(served, process.platform === "win32" ? "SIGKILL" : "SIGSTOP");
});

test("a collector that dies is replaced, until it happens too often", async () => {
  const served = serve(undefined, { fuse: { restarts: 3, withinMs: 600_000 }, silenceMs: 600_000 });
  const { service, logged, isServing } = served;
  await service.resumeForAccount("ann");
  await service.setEnabled(true);
  await isServing();
  for (let time = 0; time < 3; time++) await replaced(served, "SIGKILL");
  process.kill(service.collector.pid!, "SIGKILL");
  await until(() => service.snapshot().degradationReason === "collector-restart-limit");
  expect(logged.filter((line) => line.startsWith("fuse blown"))).toHaveLength(1);
  await service.setEnabled(false);
  await service.setEnabled(true);
  await isServing();
  expect(service.snapshot().degradationReason).toBeUndefined();
});

test("a disk that was full at the first sign-in doesn't keep the days from ever being copied", async () => {
  const { root, service } = serve();
  const makeRoom = fillDisk();
  await service.resumeForAccount("ann");
  makeRoom();
  await service.setEnabled(true);
  expect(existsSync(join(accountDir(root, "ann"), "identity.json"))).toBe(true);
});

test("what a full disk can't keep of a break isn't done either", async () => {
  const { service, isServing } = serve();
  await service.resumeForAccount("ann");
  await service.setEnabled(true);
  await isServing();
  const makeRoom = fillDisk();
  await service.requestPrivacy(true);
  await expect(service.requestPrivacy(false)).rejects.toThrow("ENOSPC");
  expect(await service.requestPrivacy(true)).toMatchObject({ enabled: true, privacy: true });
  await until(() => service.snapshot().status === "paused");
  makeRoom();
  await service.requestPrivacy(false);
  await isServing();
});

test("a memory whose collector doesn't end is off after the next start all the same", async () => {
  const stop = { killAfterMs: 100, patienceMs: 300, drainedPatienceMs: 300 };
  const { root, service, collectors, isServing } = serve(undefined, { stop });
  await service.resumeForAccount("ann");
  await service.setEnabled(true);
  await isServing();
  const [collector] = collectors as [ChildProcess];
  const deaf = (["kill", "send"] as const).map((sense) => vi.spyOn(collector, sense).mockReturnValue(true));
  await expect(service.setEnabled(false)).rejects.toThrow("collector-stop-timeout");
  for (const sense of deaf) sense.mockRestore();
  expect(await readAccountConfig(root, "ann")).toMatchObject({ enabled: false });
});

test("what the user deletes goes through the collector, or without it past it", async () => {
  const { root, service, isServing } = serve();
  const writer = new JournalWriter(accountDir(root, "ann"));
  await writer.init();
  const event = { type: "key", app: "Mail", title: "", text: "word", device_mono: 0 };
  const day = "2024-05-01";
  const written = [1, 2, 3].map(() => writer.append(event, new Date(`${day}T12:00:00`).getTime()));
  expect((await Promise.all(written)).map(({ seq }) => seq)).toEqual([1, 2, 3]);
  await writer.close();
  await service.resumeForAccount("ann");
  expect(await service.deleteEvents(day, [1])).toBe(1);
  await service.setEnabled(true);
  await isServing();
  expect(await service.deleteEvents(day, [3, 9])).toBe(1);
  expect(await service.deleteEvents(day, [], true)).toBe(1);
  expect(await service.prepareToQuit()).toBe(true);
  const after = new JournalWriter(accountDir(root, "ann"));
  await after.init();
  expect((await after.append(event)).seq).toBe(4);
  await after.close();
});
