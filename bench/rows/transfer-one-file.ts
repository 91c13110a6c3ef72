import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { request } from "node:http";
import { join } from "node:path";
import { type Row, timeOf } from "../row.ts";
import { startUploads } from "../upload-listener.ts";

const SIZE = 1024 ** 3;

export default {
  name: "Uploading a file of 1 GiB",
  unit: "ms",
  reference: "createReadStream into http.request",
  goal: { ratio: 1 / 1.5 },
  rounds: 5,
  async prepare(scope) {
    const { folder, origin, upload } = await startUploads(scope);
    const path = join(folder, "film");
    const file = await open(path, "w");
    await file.truncate(SIZE);
    await file.close();
    const piped = () =>
      new Promise((resolve, reject) => {
        const sent = request(`${origin}/?offset=0&size=${SIZE}`, {
          method: "POST",
          headers: { "content-length": SIZE },
        });
        sent.on("error", reject).on("response", (response) => response.resume().on("end", resolve));
        createReadStream(path).pipe(sent);
      });
    return { ours: () => timeOf(() => upload(path)), reference: () => timeOf(piped) };
  },
} satisfies Row;
