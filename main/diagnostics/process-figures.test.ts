import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserProcess } from "#platform/services.ts";
import { ProcessFigures } from "./process-figures.ts";

test("pages together, and the graphics process, are told with what they used since the last look, and with nothing once that is over", async () => {
  let all: BrowserProcess[] = [
    { kind: "browser", pid: 1, cpuSeconds: 9 },
    { kind: "renderer", pid: 2, cpuSeconds: 1, memoryKib: 1000 },
    { kind: "gpu", pid: 3, cpuSeconds: 5 },
  ];
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const figures = new ProcessFigures(async () => all);
  figures.follow(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(figures.told).toEqual({ renderer_working_set_kib: 1000 });
  all = [
    { kind: "renderer", pid: 2, cpuSeconds: 6, memoryKib: 2000 },
    { kind: "renderer", pid: 4, cpuSeconds: 4, memoryKib: 500 },
    { kind: "gpu", pid: 3, cpuSeconds: 5 },
  ];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(figures.told).toEqual({ renderer_working_set_kib: 2500, renderer_cpu_percent: 15, gpu_cpu_percent: 0 });
  figures.follow(false);
  expect(figures.told).toEqual({});
});
