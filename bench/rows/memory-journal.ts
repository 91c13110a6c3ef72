import { rmSync } from "node:fs";
import { appendFile, mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { JournalWriter } from "#main/portable-memory/journal/journal-writer.ts";
import { type Row, timeOf } from "../row.ts";

const EVENTS = 100_000;
const event = { type: "key", app: "Mail", title: "Inbox", text: "Dear Ann, here are the papers.", device_mono: 1 };

export default {
  name: "Writing 100,000 events of the memory",
  unit: "ms",
  reference: "appendFile for each",
  goal: { ratio: 0.1 },
  rounds: 1,
  isWarm: true,
  async prepare(scope) {
    const folder = await mkdtemp(join(tmpdir(), "bench-"));
    const writer = new JournalWriter(folder);
    scope.add(() => {
      void writer.close();
      rmSync(folder, { recursive: true, force: true });
    });
    await writer.init();
    const plain = async () => {
      for (let seq = 1; seq <= EVENTS; seq++)
        await appendFile(join(folder, "plain.jsonl"), `${JSON.stringify({ seq, ts: Date.now(), ...event })}\n`);
    };
    const ours = async () => {
      for (let at = 0; at < EVENTS; at++) void writer.append(event);
      await writer.drain();
    };
    return { ours: () => timeOf(ours), reference: () => timeOf(plain) };
  },
} satisfies Row;
