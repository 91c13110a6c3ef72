import { createHash } from "node:crypto";
import { type FileHandle, open as openFile } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import { LONGEST_PIECE, UPLOAD_PATH, uploadAnswer, WRONG_OFFSET } from "#shared/transfer/device-upload.ts";
import { SAME_NAME_MODES } from "#shared/device-files.ts";
import { type Answer, open, readAnswer, refuse, type Session } from "./device-line.ts";
import { AT_ONCE, Fault, LineLost, overCuts, sourceFault } from "./faults.ts";
import { type Look, lookOf, readSmall } from "./quick-disk.ts";
import type { Task, TaskFile } from "./store.ts";

export type Uploading = {
  session: Session;
  signal: AbortSignal;
  /** The device may hold a part of it, or all. */
  isKnownThere: boolean;
  onSent: (bytes: number) => void;
};
export type Uploaded = { skipped: true } | { skipped: false; place: string; size: number };

/** Files up to here are read at once. */
const SMALL = 256 * 1024;
const BUFFER = 4 * 1024 * 1024;
const SHORTEST_PIECE = 512 * 1024;
/** Progress is told after so many bytes. With longer steps a slow line looks silent, and `Slots` gives away its place. */
const STEP = 256 * 1024;

/** So long a device may say what it makes of bytes that had left before a stop. */
const HEAR_OUT_MS = 3000;

const keyFor = (...parts: readonly (string | number | bigint)[]) =>
  createHash("sha256").update(parts.join("\n")).digest("hex").slice(0, 32);

/** What must stay the same while a file is read. */
const lookAt = async (file: FileHandle) => lookOf(await file.stat({ bigint: true }));
const isSame = (a: Look, b: Look) => a.size === b.size && a.time === b.time && a.changed === b.changed;
/** On Windows reading brings a file that only a cloud had, and the disk notes that like a change. */
const wasBrought = (a: Look, b: Look) =>
  process.platform === "win32" && a.size === b.size && a.time === b.time && a.changed !== b.changed;

/** Sends one file, and only what the device doesn't have of it. It has its name there once it is whole. */
export async function uploadFile(task: Task, file: TaskFile, uploading: Uploading): Promise<Uploaded> {
  if (file.size <= SMALL && !task.growing) {
    const read = () => readSmall(file.source, SMALL);
    const small = await read()
      .then((first) => (first && wasBrought(first.before, first.after) ? read() : first))
      .catch((error: unknown) => {
        throw sourceFault(error);
      });
    if (small) return sendSmall(task, file, small, uploading);
  }
  const source = await openFile(file.source, "r").catch((error: unknown) => {
    throw sourceFault(error);
  });
  try {
    return await (task.growing ? sendGrowing(task, file, source, uploading) : sendWhole(task, file, source, uploading));
  } finally {
    await source.close();
  }
}

type Small = NonNullable<Awaited<ReturnType<typeof readSmall>>>;

/** One that was read at once. */
async function sendSmall(task: Task, file: TaskFile, small: Small, uploading: Uploading): Promise<Uploaded> {
  const { bytes, before, after } = small;
  const { size } = before;
  if (!isSame(before, after) || bytes.length !== size) throw new Fault("SOURCE_CHANGED");
  const part = new DevicePart(task, file, keyFor(task.id, file.at, size, before.time), uploading, before.time);
  return part.overCuts(async () => {
    const known = uploading.isKnownThere || part.isInDoubt ? await part.look() : undefined;
    for (let done = known; ;) {
      if (done) return done;
      const rest = bytes.subarray(part.received);
      done = await part.sendBytes({ offset: part.received, length: rest.length, size }, (send) =>
        rest.length ? send(rest) : Promise.resolve(),
      );
      if (!done && part.received >= size) throw new Fault("DEVICE_ANSWER_UNKNOWN", true);
    }
  });
}

/** How it looks once all of it is on this computer. */
async function lookOnceHere(source: FileHandle, signal: AbortSignal): Promise<Look> {
  const first = await lookAt(source);
  if (process.platform !== "win32") return first;
  const buffer = Buffer.allocUnsafeSlow(STEP);
  const read = (at: number) =>
    source.read(buffer, 0, STEP, at).catch((error: unknown) => Promise.reject(sourceFault(error) as Error));
  await read(0);
  const second = await lookAt(source);
  if (!wasBrought(first, second)) return second;
  for (let at = STEP; at < second.size; at += STEP) {
    signal.throwIfAborted();
    await read(at);
  }
  return lookAt(source);
}

async function sendWhole(task: Task, file: TaskFile, source: FileHandle, uploading: Uploading): Promise<Uploaded> {
  const before = await lookOnceHere(source, uploading.signal);
  const { size } = before;
  const part = new DevicePart(task, file, keyFor(task.id, file.at, size, before.time), uploading, before.time);
  const assertSame = async () => {
    if (!isSame(before, await lookAt(source))) throw new Fault("SOURCE_CHANGED");
  };
  return part.overCuts(async () => {
    if (uploading.isKnownThere || part.isInDoubt) {
      const done = await part.look();
      if (done) return done;
    } else if (file.mode === SAME_NAME_MODES.skip && size > 0) {
      // Whether it is wanted at all is known before its bytes have left.
      const done = await part.send(source, 0, 0, { size });
      if (done) return done;
    }
    for (;;) {
      const length = Math.min(part.longestPiece, size - part.received);
      const isLast = part.received + length === size;
      const done = await part.send(source, part.received, length, { size, ...(isLast && { assertSame }) });
      if (done) return done;
      if (isLast && part.received >= size) throw new Fault("DEVICE_ANSWER_UNKNOWN", true);
    }
  });
}

/** A recording leaves while it is made. Its length is known once it is sealed. */
async function sendGrowing(task: Task, file: TaskFile, source: FileHandle, uploading: Uploading): Promise<Uploaded> {
  const growing = task.growing!;
  const part = new DevicePart(task, file, keyFor(growing.taskKey), uploading);
  // Another task may have sent a part of it.
  part.isInDoubt = true;
  return part.overCuts(async () => {
    if (part.isInDoubt) {
      const done = await part.look();
      if (done) return done;
    }
    for (;;) {
      const { sealed } = growing;
      const { size } = await lookAt(source);
      const length = Math.min(part.longestPiece, Math.max(0, size - part.received));
      const isLast = sealed && part.received + length >= size;
      if (length > 0 || isLast) {
        const done = await part.send(source, part.received, length, isLast ? { size: part.received + length } : {});
        if (done) return done;
      } else await pause(growing.tickMs, undefined, { signal: uploading.signal });
    }
  });
}

/** What the device has of one file, below its key. */
class DevicePart {
  received = 0;
  /** An answer was lost, so only the device knows how much it has. */
  isInDoubt = false;
  longestPiece = LONGEST_PIECE;
  /** How long the piece was that left since the last cut. */
  #leaving = 0;
  #cutAt = -1;
  readonly #task: Task;
  readonly #file: TaskFile;
  readonly #key: string;
  readonly #uploading: Uploading;
  /** When the source was changed last, in seconds. The device would date everything today. */
  readonly #changedAt: number;

  constructor(task: Task, file: TaskFile, key: string, uploading: Uploading, changed = 0n) {
    this.#task = task;
    this.#file = file;
    this.#key = key;
    this.#uploading = uploading;
    this.#changedAt = Number(changed / 1_000_000_000n);
  }

  overCuts(work: () => Promise<Uploaded>): Promise<Uploaded> {
    const { session, signal } = this.#uploading;
    const renew = async ({ status }: LineLost) => {
      // A proxy on the way may hand on whole requests alone, and end those that take long.
      if (this.#leaving && status === undefined && this.received === this.#cutAt)
        this.longestPiece = Math.max(SHORTEST_PIECE, Math.ceil(this.#leaving / 4));
      this.#leaving = 0;
      this.#cutAt = this.received;
      this.isInDoubt = true;
      session.origin = (await session.nextOrigin?.()) ?? session.origin;
    };
    return overCuts(work, { progress: () => this.received, renew, signal });
  }

  /** Asks how much is there. Answers the file when it is whole. */
  async look(): Promise<Uploaded | undefined> {
    const { session, signal } = this.#uploading;
    const asked = { method: "GET", path: UPLOAD_PATH, query: { key: this.#key }, signal } as const;
    const answer = await readAnswer(await open(session, asked));
    if (answer.status === 404) {
      this.#reach(0);
      return undefined;
    }
    // The device may still write what came before the cut. It takes one piece after the other, so an empty one hears where
    // the next has to begin.
    return this.#take(answer) ?? this.sendBytes({ offset: this.received, length: 0, size: undefined }, async () => {});
  }

  async send(
    source: FileHandle,
    offset: number,
    length: number,
    { size, assertSame }: { size?: number; assertSame?: () => Promise<void> },
  ): Promise<Uploaded | undefined> {
    const { onSent } = this.#uploading;
    const write = async (send: (bytes: Uint8Array) => Promise<void>) => {
      const pieces = readAhead(source, offset, length);
      let sent = 0;
      for (;;) {
        const { bytes, isLast } = await pieces.next();
        // Its last bytes stay here when the file has become another one meanwhile.
        if (isLast) await assertSame?.();
        for (let at = 0; at < bytes.length; at += STEP) {
          const step = bytes.subarray(at, at + STEP);
          await send(step);
          sent += step.length;
          onSent(offset + sent);
        }
        if (isLast) return;
      }
    };
    this.#leaving = length;
    return this.sendBytes({ offset, length, size }, write);
  }

  async sendBytes(
    { offset, length, size }: { offset: number; length: number; size: number | undefined },
    write: (send: (bytes: Uint8Array) => Promise<void>) => Promise<void>,
  ): Promise<Uploaded | undefined> {
    const { session, signal } = this.#uploading;
    signal.throwIfAborted();
    const query = {
      key: this.#key,
      path: this.#task.targetPath,
      rel: this.#file.rel,
      mod: this.#file.mode,
      offset,
      ...(size !== undefined && { size }),
      ...(this.#changedAt > 0 && { source_mtime: this.#changedAt }),
    };
    const headers = { "content-type": "application/octet-stream" };
    let hasLeft = length <= SMALL;
    const writeAll: typeof write = async (send) => {
      await write(send);
      hasLeft = true;
    };
    const heard = hearOut(signal, () => hasLeft);
    try {
      const asked = { method: "POST", path: UPLOAD_PATH, query, headers, signal: heard.signal } as const;
      return this.#take(await readAnswer(await open(session, { ...asked, body: { size: length, write: writeAll } })));
    } finally {
      heard.end();
    }
  }

  #take(answer: Answer): Uploaded | undefined {
    const { received, path, size, skipped } = uploadAnswer(answer.data) ?? {};
    if (answer.code === WRONG_OFFSET && received !== undefined) {
      const wasAt = this.received;
      this.#reach(received);
      // A device that names the same place again and again isn't asked for ever.
      if (received <= wasAt) throw new LineLost("the device has less than it said");
      return undefined;
    }
    refuse(answer);
    if (skipped) return { skipped: true };
    if (path !== undefined) return { skipped: false, place: path, size: size ?? this.received };
    if (received === undefined) throw new Fault("DEVICE_ANSWER_UNKNOWN", true);
    this.#reach(received);
    return undefined;
  }

  #reach(received: number): void {
    this.received = received;
    this.isInDoubt = false;
    this.#uploading.onSent(received);
  }
}

/**
 * A device may have a whole file although nobody waits for its answer any more. Whoever is stopped by the user hears it out;
 * what rests by itself asks when it goes on.
 */
function hearOut(stopped: AbortSignal, hasLeft: () => boolean): { signal: AbortSignal; end: () => void } {
  const piece = new AbortController();
  const end = () => piece.abort(stopped.reason);
  let late: NodeJS.Timeout | undefined;
  const stop = () => {
    if (hasLeft() && (stopped.reason as Fault).code !== AT_ONCE) late = setTimeout(end, HEAR_OUT_MS);
    else end();
  };
  stopped.addEventListener("abort", stop, { once: true });
  return {
    signal: piece.signal,
    end: () => {
      clearTimeout(late);
      stopped.removeEventListener("abort", stop);
    },
  };
}

/** Reads the next piece while the one before leaves, in two buffers that are used again and again. */
function readAhead(source: FileHandle, offset: number, length: number) {
  const buffers = [0, 1].map((at) =>
    at === 0 || length > BUFFER ? Buffer.allocUnsafeSlow(Math.min(BUFFER, Math.max(length, 1))) : Buffer.alloc(0),
  );
  let turn = 0;
  let at = 0;
  const read = async () => {
    const wanted = Math.min(BUFFER, length - at);
    const buffer = buffers[turn++ % 2] as Buffer;
    let filled = 0;
    while (filled < wanted) {
      const { bytesRead } = await source
        .read(buffer, filled, wanted - filled, offset + at + filled)
        .catch((error: unknown) => Promise.reject(sourceFault(error) as Error));
      if (bytesRead === 0) throw new Fault("SOURCE_CHANGED");
      filled += bytesRead;
    }
    at += wanted;
    return { bytes: buffer.subarray(0, wanted), isLast: at >= length };
  };
  let ahead = read();
  return {
    next: async () => {
      const piece = await ahead;
      if (!piece.isLast) {
        ahead = read();
        // Whoever takes it hears of the failure.
        ahead.catch(() => {});
      }
      return piece;
    },
  };
}
