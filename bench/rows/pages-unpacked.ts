import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { landBundle } from "#main/page-bundle/land-bundle.ts";
import { zipOf } from "#test/support/zip.ts";
import type { Row } from "../row.ts";

const MB = 1024 * 1024;

/** One large file, many small ones, and bytes that a packer can't guess. */
function bundle(): Buffer {
  const bytes = Buffer.alloc(100 * MB);
  for (let at = 0, seed = 1; at < bytes.length; at += 4) {
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0;
    bytes.writeUInt32LE(seed & 0x0fff_0fff, at);
  }
  const small = Array.from({ length: 2000 }, (_, index) => ({
    name: `assets/${index}.js`,
    content: bytes.subarray(index * 50_000, (index + 1) * 50_000),
  }));
  return zipOf([{ name: "index.html", content: "" }, { name: "assets/film.webm", content: bytes }, ...small]);
}

export default {
  name: "Longest pause of the host while 200 MB of newer pages are unpacked",
  unit: "ms",
  goal: { value: 50 },
  rounds: 3,
  async prepare(scope) {
    const folder = await mkdtemp(join(tmpdir(), "bench-pages-"));
    scope.add(() => void rm(folder, { recursive: true, force: true }));
    const zip = join(folder, "pages.zip");
    await writeFile(zip, bundle());
    return {
      async ours() {
        let [longest, last, isUnpacking] = [0, performance.now(), true];
        const turn = () => {
          const now = performance.now();
          longest = Math.max(longest, now - last);
          last = now;
          if (isUnpacking) setImmediate(turn);
        };
        setImmediate(turn);
        await landBundle(folder, "1.0.0", zip);
        isUnpacking = false;
        return longest;
      },
    };
  },
} satisfies Row;
