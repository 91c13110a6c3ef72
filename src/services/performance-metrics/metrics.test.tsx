import { act, cleanup, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type PerformanceMetricsSnapshot,
  performanceReport,
  type PerformanceReport,
} from "#shared/diagnostics/performance-report.ts";
import { usePagePerformanceReady } from "#src/hooks/use-page-performance-ready.ts";
import { beginPerformanceOperation, finishPerformanceOperation, onPerformanceEpochChanged } from "./index.ts";
import { startMainWindowMetrics } from "./main-window.ts";
import { performancePage } from "./pages.ts";
import { observeTransferSnapshot } from "./transfers.ts";

let recorded: PerformanceReport[];
let announce: (snapshot: PerformanceMetricsSnapshot) => void;
let revision = 0;
const epoch = (number: number | null) =>
  announce({ active: number !== null, epoch: number, revision: (revision += 1) });
const told = () =>
  recorded.splice(0).map((report) => {
    const { outcome = "", page = "" } = report.attributes ?? {};
    const value = "operation" in report ? Math.round(report.durationMs) : Math.round(report.value);
    return ["operation" in report ? report.operation : report.measurement, value, `${outcome}${page}`, report.epoch];
  });

beforeEach(() => {
  vi.useFakeTimers();
  recorded = [];
  globalThis.desktop = {
    performanceMetrics: {
      get: () => new Promise(() => {}),
      onChanged: (hear) => ((announce = hear), () => {}),
      // As the page object does: what can't be read isn't sent.
      record: (report) => {
        if (performanceReport(report)) recorded.push(report);
      },
    },
  };
  onPerformanceEpochChanged(() => {})();
});
afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
  vi.useRealTimers();
});

test("what begins in one time of consent and ends in another isn't told", () => {
  expect(beginPerformanceOperation()).toBeUndefined();
  epoch(1);
  const first = beginPerformanceOperation();
  epoch(null);
  epoch(2);
  finishPerformanceOperation("page_ready", first);
  const second = beginPerformanceOperation();
  vi.advanceTimersByTime(5);
  finishPerformanceOperation("page_ready", second, { page: "chat" });
  finishPerformanceOperation("page_ready", second, { page: "Dear Anna" });
  announce({ active: true, epoch: 9, revision });
  finishPerformanceOperation("page_ready", second);
  expect(told()).toEqual([
    ["page_ready", 5, "chat", 2],
    ["page_ready", 5, "", 2],
  ]);
});

type Task = Parameters<typeof observeTransferSnapshot>[0]["tasks"][0];
type Step = [status: Task["status"], bytes: number, skipped?: number];
test.each<[string, Step[], unknown[]]>([
  [
    "runs from the start",
    [
      ["running", 0],
      ["completed", 2000],
    ],
    [
      ["transfer_throughput", 2000],
      ["transfer_active", 1000],
    ],
  ],
  [
    "fails before it runs",
    [
      ["queued", 0],
      ["failed", 0],
    ],
    [["transfer_queue", 1000]],
  ],
  [
    "is paused",
    [
      ["queued", 0],
      ["running", 0],
      ["paused", 500],
      ["running", 500],
      ["completed", 1500],
    ],
    [
      ["transfer_queue", 1000],
      ["transfer_throughput", 500],
      ["transfer_throughput", 1000],
      ["transfer_active", 2000],
    ],
  ],
  [
    "skips files",
    [
      ["running", 0],
      ["completed", 9000, 1],
    ],
    [["transfer_active", 1000]],
  ],
  ["was there when it ended", [["completed", 5]], []],
])("a transfer that %s gives its figures", (_, steps, figures) => {
  epoch(3);
  for (const [status, transferredBytes, skippedCount] of steps) {
    const task = { id: "1", type: "upload", status, transferredBytes, totalBytes: 2e6, skippedCount } as Task;
    observeTransferSnapshot({ tasks: [task, { ...task, id: "2", type: "task" }] });
    vi.advanceTimersByTime(1000);
  }
  expect(told().map(([name, value]) => [name, value])).toEqual(figures);
  epoch(null);
  observeTransferSnapshot({ tasks: [] });
});

const Page = ({ ready, device }: { ready: boolean; device: string }) => {
  usePagePerformanceReady("meeting", ready, device);
  return null;
};
test("a page is measured once for each device; the main window anew in each time of consent", () => {
  const { rerender } = render(<Page ready={false} device="a" />);
  const draw = (ready: boolean, device: string) => {
    rerender(<Page ready={ready} device={device} />);
    act(() => void vi.advanceTimersByTime(100));
    return told().map(([name]) => name);
  };
  act(() => epoch(5));
  expect([draw(false, "a"), draw(true, "a"), draw(true, "a")]).toEqual([[], ["page_ready"], []]);
  act(() => epoch(6));
  expect([draw(true, "a"), draw(true, "b")]).toEqual([[], ["page_ready"]]);
  const stop = startMainWindowMetrics();
  vi.advanceTimersByTime(100);
  epoch(7);
  vi.advanceTimersByTime(100);
  stop();
  expect(told().map(([name, , , of]) => [name, of])).toEqual([
    ["authorized_ready", 6],
    ["authorized_ready", 7],
  ]);
  expect(performancePage("/workspace/meetings", false) + performancePage("/workspace/chat", true)).toBe(
    "meetingsettings",
  );
});
