import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type Row, timeOf } from "../row.ts";
import { startUploads } from "../upload-listener.ts";

const COUNT = 5000;

export default {
  name: "Uploading 5,000 files of 4 KiB",
  unit: "ms",
  reference: "fetch, one after the other",
  goal: { ratio: 1 / 3 },
  rounds: 3,
  async prepare(scope) {
    const { folder, origin, upload } = await startUploads(scope);
    const files = join(folder, "notes");
    await mkdir(files);
    for (let at = 0; at < COUNT; at++) await writeFile(join(files, `${at}.txt`), Buffer.alloc(4096, at));
    const fetched = async () => {
      for (const name of await readdir(files)) {
        const body = await readFile(join(files, name));
        await (await fetch(`${origin}/?offset=0&size=4096&rel=${name}`, { method: "POST", body })).json();
      }
    };
    return { ours: () => timeOf(() => upload(files)), reference: () => timeOf(fetched) };
  },
} satisfies Row;
