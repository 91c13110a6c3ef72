// A worker has no origin to name.
/* oxlint-disable unicorn/require-post-message-target-origin */

/** A photo as phones write it (HEIC), in a form that browsers draw. The page goes on meanwhile. */
export async function drawablePhoto(photo: Blob, quality: number): Promise<Blob> {
  const worker = new Worker(new URL("./phone-photo.worker.ts", import.meta.url), { type: "module" });
  try {
    return await new Promise<Blob>((resolve, reject) => {
      const fail = () => reject(new Error("The photo can't be read"));
      worker.addEventListener("message", ({ data }: MessageEvent<Blob | undefined>) => (data ? resolve(data) : fail()));
      worker.addEventListener("error", fail);
      worker.postMessage({ photo, quality });
    });
  } finally {
    worker.terminate();
  }
}
