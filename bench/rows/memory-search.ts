import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { renderDayMarkdown } from "#main/portable-memory/days/markdown.ts";
import { buildDayRecords } from "#main/portable-memory/days/records.ts";
import { readEvent } from "#main/portable-memory/journal/event.ts";
import { accountDir, dayOf, dayPaths } from "#main/portable-memory/journal/places.ts";
import { exportedDays } from "#main/portable-memory/mcp/day-source.ts";
import { tools } from "#main/portable-memory/mcp/tools.ts";
import { memoryEvents } from "../memory-events.ts";
import { type Row, timeOf } from "../row.ts";

const DAYS = 30;

export default {
  name: "Searching 30 days of the memory",
  unit: "ms",
  reference: "grep -i for each",
  goal: { ratio: 5 },
  rounds: 5,
  prepare(scope) {
    const root = mkdtempSync(join(tmpdir(), "bench-"));
    scope.add(() => rmSync(root, { recursive: true, force: true }));
    const events = memoryEvents(4000).flatMap((event) => readEvent(JSON.stringify(event)) ?? []);
    const files = Array.from({ length: DAYS }, (_, at) => {
      const date = dayOf(Date.now() - at * 86_400_000);
      const path = dayPaths(accountDir(root, "ann"), date)!.export;
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, renderDayMarkdown(buildDayRecords(events), date, 0));
      return path;
    });
    const grant = { accountId: "ann", enabled: true, sealed: false, sessionPid: process.pid, revision: 1 };
    writeFileSync(join(root, "last-account.json"), JSON.stringify(grant));
    const source = exportedDays(root);
    const ours = () => tools["memory_search"]!.run(source, { query: "Nobody Ever Wrote This" }, Date.now());
    const grep = () => files.map((file) => spawnSync("grep", ["-i", "Nobody Ever Wrote This", file]));
    return { ours: () => timeOf(ours), reference: () => timeOf(grep) };
  },
} satisfies Row;
