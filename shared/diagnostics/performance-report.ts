import {
  count,
  either,
  flag,
  isRecord,
  mapped,
  nullable,
  oneOf,
  optional,
  type ReadBy,
  type Reader,
  record,
  sound,
  within,
} from "../readers.ts";

/** What pages measure, and what of it may be told. Nothing else gets through, whatever a page is made to say. */
export const OPERATIONS = [
  "authorized_ready",
  "page_visible",
  "page_ready",
  "chat_ack",
  "chat_answer_paint",
  "transfer_queue",
  "transfer_active",
] as const;
export type PerformanceOperationName = (typeof OPERATIONS)[number];

export const MEASUREMENTS = {
  transfer_throughput: { name: "client.transfer.bytes_per_second", unit: "none" },
  device_retries: { name: "client.device.retry_count", unit: "none" },
  transfer_retries: { name: "client.transfer.retry_count", unit: "none" },
  renderer_long_task_duration: { name: "client.renderer.long_task.duration", unit: "millisecond" },
  renderer_long_task_count: { name: "client.renderer.long_task.count", unit: "none" },
} as const;
export type PerformanceMeasurement = keyof typeof MEASUREMENTS;

const measurement = oneOf(...(Object.keys(MEASUREMENTS) as PerformanceMeasurement[]));

const SIZES = { below_1_mb: 1e6, below_10_mb: 1e7, below_100_mb: 1e8, below_1_gb: 1e9 };
export const sizeBucket = (bytes: number): string =>
  Object.entries(SIZES).find(([, most]) => bytes < most)?.[0] ?? "larger";

const ATTRIBUTES: Readonly<Record<string, readonly string[]>> = {
  outcome: ["success", "failure", "partial", "cancelled"],
  page: ["settings", "chat", "files", "photos", "meeting", "discover", "other"],
  connection: ["lan", "p2p", "cloud"],
  direction: ["upload", "download"],
  size_bucket: [...Object.keys(SIZES), "larger"],
};
export type PerformanceAttributes = Readonly<Record<string, string>>;

/** One key or value that isn't known makes the whole set worthless. */
export const performanceAttributes: Reader<PerformanceAttributes> = (value) =>
  isRecord(value) &&
  Object.entries(value).every(
    ([key, one]) => Object.hasOwn(ATTRIBUTES, key) && ATTRIBUTES[key]?.includes(one as string),
  )
    ? (value as PerformanceAttributes)
    : undefined;

const LONGEST_MS = 3_600_000;
const upTo =
  (most: number): Reader<number> =>
  (value) =>
    typeof value === "number" && value >= 0 && value <= most ? value : undefined;
const epoch = within(1, Number.MAX_SAFE_INTEGER);

/** Refuses a record that holds anything else beside. */
const nothingElse =
  <T extends object>(reader: Reader<T>): Reader<T> =>
  (value) => {
    const known = reader(value);
    return known && Reflect.ownKeys(value as object).length === Object.keys(known).length ? known : undefined;
  };
const attributes = optional(performanceAttributes);

export const durationReport = nothingElse(
  sound(record({ operation: oneOf(...OPERATIONS), durationMs: upTo(LONGEST_MS), epoch, attributes }), {
    attributes: performanceAttributes,
  }),
);
export type DurationReport = ReadBy<typeof durationReport>;
export const measurementReport = nothingElse(
  sound(record({ measurement, value: upTo(Number.MAX_SAFE_INTEGER), epoch, attributes }), {
    attributes: performanceAttributes,
  }),
);
export const performanceReport = either(durationReport, measurementReport);
export type PerformanceReport = ReadBy<typeof performanceReport>;

/** Whether something is measured now. Each time that the user agrees is an epoch of its own. */
export type PerformanceMetricsSnapshot = { active: boolean; epoch: number | null; revision: number };
export const performanceSnapshot: Reader<PerformanceMetricsSnapshot> = mapped(
  record({ active: flag, epoch: nullable(epoch), revision: count }),
  (snapshot) => (snapshot.active === (snapshot.epoch !== null) ? snapshot : undefined),
);
