import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { dayOf, dayPaths, exportDir, journalDir } from "#main/portable-memory/journal/places.ts";
import { attachLocalMds, listLocalDays, planUploads } from "#main/portable-memory/trace/inventory.ts";
import type { DayEntry } from "#main/portable-memory/trace/ledger.ts";
import { type Row, timeOf } from "../row.ts";

export default {
  name: "Looking through 400 days that haven't changed",
  unit: "ms",
  reference: "stat of the same files",
  goal: { ratio: 2 },
  rounds: 25,
  prepare(scope) {
    const folder = mkdtempSync(join(tmpdir(), "bench-"));
    scope.add(() => rmSync(folder, { recursive: true, force: true }));
    const known: Record<string, DayEntry> = {};
    const files = Array.from({ length: 400 }, (_, at) => {
      const day = dayOf(Date.now() - at * 86_400_000);
      const paths = dayPaths(folder, day)!;
      for (const path of Object.values(paths)) {
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, "x".repeat(10_000));
      }
      const [journal, md] = [statSync(paths.journal), statSync(paths.export)];
      known[day] = {
        bytes: journal.size,
        mtimeMs: journal.mtimeMs,
        sha256: "x",
        lastSeq: 1,
        syncedAt: 1,
        suffix: 0,
        remotePath: "",
        mdSha256: "x",
        mdBytes: md.size,
        mdMtimeMs: md.mtimeMs,
      };
      return Object.values(paths);
    }).flat();
    const ours = async () => {
      const days = await attachLocalMds(await listLocalDays(journalDir(folder), known), exportDir(folder), known);
      if (planUploads(days, known).length) throw new Error("a day counts as changed");
    };
    return { ours: () => timeOf(ours), reference: () => timeOf(() => Promise.all(files.map((file) => stat(file)))) };
  },
} satisfies Row;
