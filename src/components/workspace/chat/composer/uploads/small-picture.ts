// A worker has no origin to name.
/* oxlint-disable unicorn/require-post-message-target-origin */
type Answer = { id: number; picture?: ImageBitmap };

const waiting = new Map<number, (picture: ImageBitmap | undefined) => void>();
let worker: Worker | undefined;
let lastId = 0;

function startWorker(): Worker {
  const started = new Worker(new URL("./small-picture.worker.ts", import.meta.url), { type: "module" });
  const end = () => {
    started.terminate();
    worker = undefined;
  };
  started.addEventListener("message", ({ data: { id, picture } }: MessageEvent<Answer>) => {
    waiting.get(id)?.(picture);
    waiting.delete(id);
    if (waiting.size === 0) end();
  });
  // Its script may be gone since the last update.
  started.addEventListener("error", () => {
    end();
    for (const answer of waiting.values()) answer(undefined);
    waiting.clear();
  });
  return started;
}

/**
 * A photo as small as the composer shows it; undefined when it is none that the browser knows. Twenty whole ones on a
 * page would be decoded again and again, and everything would stand still meanwhile.
 */
export function smallPicture(file: File): Promise<ImageBitmap | undefined> {
  worker ??= startWorker();
  const id = ++lastId;
  worker.postMessage({ id, file });
  return new Promise((resolve) => waiting.set(id, resolve));
}
