import { createReadStream, createWriteStream, globSync, readFileSync, rmSync } from "node:fs";
import { mkdir, mkdtemp, open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { createGzip } from "node:zlib";
import { SessionStager } from "#main/agent-context/staging/session-stager.ts";
import { type Row, timeOf } from "../row.ts";

const SIZE = 200 * 1024 ** 2;
const REL = "projects/house/0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f.jsonl";

/** A session in which an agent has read the sources of this application, again and again. */
async function writeSession(path: string): Promise<void> {
  const lines = globSync("{main,src}/**/*.ts").map(
    (file) => `${JSON.stringify({ text: readFileSync(file, "utf8") })}\n`,
  );
  const all = Buffer.from(lines.join(""));
  await mkdir(dirname(path), { recursive: true });
  await using file = await open(path, "w");
  for (let size = 0; size < SIZE; size += all.length) await file.writeFile(all);
}

export default {
  name: "Masking a session of 200 MiB",
  unit: "ms",
  reference: "zlib.createGzip",
  goal: { ratio: 1 },
  rounds: 2,
  async prepare(scope) {
    const home = await mkdtemp(join(tmpdir(), "bench-"));
    const stager = new SessionStager(join(home, "copies"));
    scope.add(() => {
      stager.close();
      rmSync(home, { recursive: true, force: true });
    });
    const path = join(home, REL);
    await writeSession(path);
    const source = { agent: "claude_code", home, path, rel: REL } as const;
    const copy = async () => {
      await stager.stage("bench", 0, source);
      await stager.releaseImport("bench");
    };
    const pack = () => pipeline(createReadStream(path), createGzip(), createWriteStream(join(home, "packed")));
    return { ours: () => timeOf(copy), reference: () => timeOf(pack) };
  },
} satisfies Row;
