import { failureFrom, FileTooLargeError, type ToldFailure } from "../whole-file/file-errors.ts";

/** A document that takes longer would never come to an end. */
const LONGEST_MS = 60_000;

/** One question to a worker of its own, which ends with the answer. */
export function askWorker<Answer extends object>(
  start: () => Worker,
  question: { bytes: Uint8Array<ArrayBuffer> },
  signal: AbortSignal,
): Promise<Answer> {
  const worker = start();
  const late = AbortSignal.timeout(LONGEST_MS);
  return new Promise<Answer>((resolve, reject) => {
    signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true });
    late.addEventListener("abort", () => reject(new FileTooLargeError("it takes too long")), { once: true });
    worker.addEventListener("error", ({ message }) => reject(new Error(message || "a worker failed")));
    worker.addEventListener("message", ({ data }: MessageEvent<Answer | ToldFailure>) => {
      if ("error" in data) reject(failureFrom(data));
      else resolve(data);
    });
    worker.postMessage(question, [question.bytes.buffer]);
  }).finally(() => worker.terminate());
}
