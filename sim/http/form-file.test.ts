import type { IncomingMessage } from "node:http";
import { Readable } from "node:stream";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { receiveForm } from "./form-file.ts";

test("a form that breaks off while its file is written ends nothing but itself", async () => {
  async function* halfAForm() {
    yield Buffer.from('--b\r\nContent-Disposition: form-data; name="file"; filename="Film.mp4"\r\n\r\n');
    for (let piece = 0; piece < 50; piece++) {
      yield Buffer.alloc(1000);
      await setImmediate();
    }
    yield Buffer.alloc(1000);
    throw new Error("aborted");
  }
  const request = Object.assign(Readable.from(halfAForm()), {
    headers: { "content-type": "multipart/form-data; boundary=b" },
  });
  await expect(receiveForm(request as unknown as IncomingMessage)).rejects.toThrow("aborted");
});
