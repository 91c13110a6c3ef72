import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { EMPTY_EXCLUSIONS } from "#shared/memory/exclusions.ts";
import type { SyncResult } from "#shared/memory/sync.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { getOrCreateDeviceId, getOrCreateEpoch } from "../journal/identity.ts";
import { accountDir, dayPaths, journalDir } from "../journal/places.ts";
import { ensureDayExports, prepareDaySnapshot } from "../days/export.ts";
import { SyncEngine } from "./sync-engine.ts";

const SN = "MVT0000000001";
const lan = { deviceSn: SN, mode: "lan", host: "192.168.1.4" };
const right = (bearer: string) => ({ deviceSn: SN, bearer });

/** An engine with one day to copy; `answer` is the device. */
async function engineFor(answer: () => { status: number }) {
  const root = temporaryFolder();
  const folder = accountDir(root, "ann");
  await getOrCreateDeviceId(root);
  await getOrCreateEpoch(root, "ann");
  const { journal } = dayPaths(folder, "2024-05-01")!;
  mkdirSync(dirname(journal), { recursive: true });
  const event = { seq: 1, ts: 1_714_500_000_000, type: "copy", app: "Mail", title: "", text: "hello", device_mono: 0 };
  writeFileSync(journal, `${JSON.stringify(event)}\n`);
  const ended: SyncResult[] = [];
  let sent = 0;
  const engine = new SyncEngine({
    domains: [],
    host: {
      account: () => "ann",
      target: () => SN,
      mayRun: () => true,
      isSyncing: () => {},
      ended: (result) => void ended.push(result),
    },
    run: (scope) => ({
      ...scope,
      root,
      computerName: "Laptop",
      send: async () => {
        sent++;
        return { ok: true, headers: {}, body: "", elapsedMs: 0, ...answer() };
      },
      refreshExports: async () => {
        await ensureDayExports(folder, journalDir(folder));
      },
      prepareDay: prepareDaySnapshot,
      exclusions: async () => ({ ...EMPTY_EXCLUSIONS }),
      adoptExclusions: async (join) => join({ ...EMPTY_EXCLUSIONS }),
    }),
  });
  onTestFinished(() => engine.end());
  engine.setTransport(lan);
  return { engine, ended, sent: () => sent };
}

test("whatever ends the scope ends the run, and its result is nobody's", async () => {
  for (const end of [
    (engine: SyncEngine) => engine.cancel(),
    (engine: SyncEngine) => engine.forget(),
    (engine: SyncEngine) => void engine.setTransport(null),
  ]) {
    const { engine, ended, sent } = await engineFor(() => {
      end(engine);
      return { status: 200 };
    });
    expect(await engine.syncNow(right("a"), false)).toMatchObject({ ok: false, error: "sync-cancelled" });
    expect([sent(), ended]).toEqual([1, []]);
  }
});

test("a refused right isn't tried again by itself", async () => {
  const { engine, ended, sent } = await engineFor(() => ({ status: 401 }));
  await engine.syncNow(right("old"), true);
  const tries = sent();
  expect(ended).toMatchObject([{ ok: false, httpStatus: 401 }]);
  expect(await engine.syncNow(right("old"), true)).toEqual({ skipped: true });
  expect(sent()).toBe(tries);
  await engine.syncNow(right("new"), true);
  expect(sent()).toBeGreaterThan(tries);
});

test("a device that has no place for the memory is asked once in each run", async () => {
  const { engine, sent } = await engineFor(() => ({ status: 404 }));
  expect(await engine.syncNow(right("a"), true)).toMatchObject({ ok: false, httpStatus: 404 });
  expect(sent()).toBe(1);
});
