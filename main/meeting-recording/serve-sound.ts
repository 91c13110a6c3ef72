import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import type { Shell } from "#platform/shell.ts";
import { RECORDING_SOUND_PATH } from "#shared/recordings.ts";
import type { RecordingSession, RecordingSessions } from "./sessions/sessions.ts";

/** Plays a recording of this computer to our own pages, from any place in it. */
export function serveSound(shell: Shell, sessions: RecordingSessions, mayHear: (session: RecordingSession) => boolean) {
  shell.serve(RECORDING_SOUND_PATH, async (request) => {
    const id = new URL(request.url).pathname.slice(RECORDING_SOUND_PATH.length + 1);
    const session = await sessions.load(id).catch(() => undefined);
    if (!session || !mayHear(session)) return new Response(null, { status: 404 });
    const size = session.manifest.bytes;
    const headers = {
      "content-type": session.manifest.mimeType,
      "accept-ranges": "bytes",
      "cache-control": "no-store",
    };
    const range = rangeOf(request.headers.get("range"), size);
    if (range === "impossible") {
      return new Response(null, { status: 416, headers: { ...headers, "content-range": `bytes */${size}` } });
    }
    const { start, end } = range ?? { start: 0, end: size - 1 };
    const file = createReadStream(sessions.files.audio(session.owner.sessionId), { start, end });
    return new Response(Readable.toWeb(file) as ReadableStream, {
      status: range ? 206 : 200,
      headers: {
        ...headers,
        "content-length": String(end - start + 1),
        ...(range && { "content-range": `bytes ${start}-${end}/${size}` }),
      },
    });
  });
}

/** Undefined when the whole file is wanted. */
function rangeOf(header: string | null, size: number): { start: number; end: number } | "impossible" | undefined {
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (!first && !last) return undefined;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start > end ? "impossible" : { start, end };
}
