import { expect, test, vi } from "vitest";
import { performanceReport } from "#shared/diagnostics/performance-report.ts";
import { PerformanceMetrics } from "./figures.ts";
import { boundedSystemValue } from "./hardware.ts";

test("figures leave together while the user agrees; what waits when they don't any more is forgotten", () => {
  vi.useFakeTimers();
  const sent: unknown[][] = [];
  const epochs: (number | null)[] = [];
  const metrics = new PerformanceMetrics({
    dimensions: () => ({ "os.name": "Linux", outcome: "a dimension wins" }),
    send: (...lines) => sent.push(lines),
    onChanged: ({ epoch }) => epochs.push(epoch),
  });
  const report = (epoch: number) =>
    metrics.record({ operation: "chat_ack", durationMs: 12, epoch, attributes: { outcome: "success" } });
  report(1);
  metrics.measure(true);
  report(1);
  report(2);
  metrics.record({ measurement: "device_retries", value: 1, epoch: 1 });
  vi.advanceTimersByTime(10_000);
  const [, header, body] = sent[0] ?? [];
  expect([sent.length, header]).toMatchObject([1, { type: "trace_metric", item_count: 2 }]);
  expect(body).toMatchObject({
    version: 2,
    items: [
      {
        name: "client.chat_ack.duration",
        value: 12,
        unit: "millisecond",
        attributes: { outcome: { value: "a dimension wins" }, "os.name": { value: "Linux" } },
      },
      { name: "client.device.retry_count", value: 1, unit: "none" },
    ],
  });
  report(1);
  metrics.measure(false);
  metrics.measure(true);
  report(1);
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  expect([sent.length, epochs]).toEqual([1, [1, null, 2]]);
});

const good = { operation: "chat_ack", durationMs: 3_600_000, epoch: 1 };
test.each<[string, unknown, boolean]>([
  ["the longest", good, true],
  ["longer", { ...good, durationMs: 3_600_001 }, false],
  ["negative", { ...good, durationMs: -1 }, false],
  ["without an epoch", { ...good, epoch: undefined }, false],
  ["with something beside", { ...good, note: "Dear Anna" }, false],
  ["with an unknown word", { ...good, attributes: { page: "chat", outcome: "Dear Anna" } }, false],
  ["with an unknown attribute", { ...good, attributes: { note: "chat" } }, false],
  ["of something unknown", { ...good, operation: "Dear Anna" }, false],
  ["a count", { measurement: "transfer_retries", value: 1, epoch: 1, attributes: { direction: "upload" } }, true],
  ["a count that is none", { measurement: "transfer_retries", value: Infinity, epoch: 1 }, false],
  ["both at once", { ...good, measurement: "transfer_retries", value: 1 }, false],
])("what a page measures is read anew: %s", (_, report, isGood) => {
  expect(performanceReport(report) !== undefined).toBe(isGood);
});

test("a text of the system is told in one line or not at all", () => {
  expect(["  A  CPU ", "a\u0000b", "x".repeat(9), "", 1].map((value) => boundedSystemValue(value, 8))).toEqual([
    "A CPU",
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});
