import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { finished } from "node:stream/promises";

/** A form with one file of any length, which lies on the disk until `forget`. */
export type ReceivedForm = {
  fields: Map<string, string>;
  file: { name: string; at: string } | undefined;
  forget: () => Promise<void>;
};

const LONGEST_HEAD = 16 * 1024;
const END_OF_HEAD = "\r\n\r\n";

/** Reads a form as it comes. Rejects when it breaks off or isn't one. */
export async function receiveForm(request: IncomingMessage): Promise<ReceivedForm> {
  const boundary = /boundary="?([^";]+)/.exec(request.headers["content-type"] ?? "")?.[1];
  const folder = await mkdtemp(join(tmpdir(), "form-"));
  const form: ReceivedForm = {
    fields: new Map(),
    file: undefined,
    forget: () => rm(folder, { recursive: true, force: true }),
  };
  const at = join(folder, "file");
  const file = createWriteStream(at);
  // Whoever waits for the file hears of its errors. Nobody does when the form breaks off while a piece is being written.
  file.on("error", () => {});
  try {
    let take: ((piece: Buffer) => unknown) | undefined;
    const delimiter = `\r\n--${boundary}`;
    let rest = Buffer.from("\r\n");
    for await (const chunk of request as AsyncIterable<Buffer>) {
      rest = Buffer.concat([rest, chunk]);
      for (;;) {
        const end = rest.indexOf(delimiter);
        const ready = end < 0 ? Math.max(0, rest.length - delimiter.length) : end;
        if (take && take(rest.subarray(0, ready)) === false) await once(file, "drain");
        if (take || end > 0) rest = rest.subarray(ready);
        if (end < 0) break;
        take = undefined;
        const head = rest.indexOf(END_OF_HEAD, delimiter.length);
        if (head < 0) break;
        take = partOf(rest.toString("utf8", 0, head));
        rest = rest.subarray(head + END_OF_HEAD.length);
      }
      if (!take && rest.length > LONGEST_HEAD) throw new Error("no form");
    }
    if (!boundary || rest.toString("latin1") !== `${delimiter}--\r\n`) throw new Error("no form");
    await finished(file.end());
    return form;
  } catch (error) {
    file.destroy();
    await form.forget();
    throw error;
  }

  function partOf(head: string): (piece: Buffer) => unknown {
    const [, name = ""] = /; name="([^"]*)"/.exec(head) ?? [];
    const [, filename] = /; filename="([^"]*)"/.exec(head) ?? [];
    if (filename !== undefined && !form.file) {
      form.file = { name: filename.replaceAll("%22", '"'), at };
      return (piece) => file.write(piece);
    }
    return (piece) => form.fields.set(name, (form.fields.get(name) ?? "") + piece.toString("utf8"));
  }
}
