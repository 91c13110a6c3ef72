import { expect, onTestFinished, test, vi } from "vitest";
import type { RecordingSnapshot } from "#shared/recordings.ts";
import { type Recordings, RecordedPart } from "./recorded-part.ts";

/** Hears one letter until it is stopped. */
class Recorder extends EventTarget {
  state = "inactive";
  ondataavailable: ((event: { data: Blob }) => void) | null = null;
  start() {
    this.state = "recording";
  }
  stop() {
    this.state = "inactive";
    this.ondataavailable?.({ data: new Blob(["a"]) });
    this.dispatchEvent(new Event("stop"));
  }
}

test("a part that ends while the disk has no room for its file is written later, and is over then", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.stubGlobal("MediaRecorder", Recorder);
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  let isFull = true;
  const done: string[] = [];
  const recordings = {
    start: async () => {
      if (isFull) throw new Error("ENOSPC: no space left on device, mkdir");
      done.push("begun");
      return { sessionId: "second" } as RecordingSnapshot;
    },
    append: async () => done.push("written"),
    finish: async () => done.push("ended"),
  };
  const part = new RecordedPart({} as MediaStream, {
    recordings: recordings as unknown as Recordings,
    after: Promise.resolve(),
    clock: () => 0,
    trouble: () => {},
    begun: () => {},
  });
  const end = part.finish().catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([await end, done]).toEqual([expect.stringContaining("ENOSPC"), []]);
  isFull = false;
  await vi.advanceTimersByTimeAsync(20_000);
  await vi.waitFor(() => expect(done).toEqual(["begun", "written", "ended"]), 60_000);
});
