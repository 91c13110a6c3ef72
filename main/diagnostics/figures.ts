import { randomBytes } from "node:crypto";
import {
  MEASUREMENTS,
  type PerformanceAttributes,
  type PerformanceMetricsSnapshot,
  type PerformanceReport,
} from "#shared/diagnostics/performance-report.ts";

const TOGETHER_MS = 10_000;
const MOST_TOGETHER = 100;

type Point = {
  at: number;
  name: string;
  type: "distribution";
  unit: string;
  value: number;
  attributes: PerformanceAttributes;
};

/** The figure that a report becomes. */
export function reportPoint(report: PerformanceReport, at: number): Point {
  const attributes = { ...report.attributes };
  if ("operation" in report) {
    const { operation, durationMs: value } = report;
    return { at, name: `client.${operation}.duration`, type: "distribution", unit: "millisecond", value, attributes };
  }
  return { at, ...MEASUREMENTS[report.measurement], type: "distribution", value: report.value, attributes };
}

type Options = {
  /** What holds for all figures: versions, and the kind of computer. */
  dimensions: () => Readonly<Record<string, string>>;
  send: (header: object, item: object, content: object) => void;
  onChanged: (snapshot: PerformanceMetricsSnapshot) => void;
  now?: () => number;
};

/** Collects what pages measure while the user agrees. What waits when they don't any more is forgotten. */
export class PerformanceMetrics {
  readonly #options: Options;
  readonly #now: () => number;
  #snapshot: PerformanceMetricsSnapshot = { active: false, epoch: null, revision: 0 };
  #epochs = 0;
  #waiting: Point[] = [];
  #timer: NodeJS.Timeout | undefined;
  #lastAt: number | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  get snapshot(): PerformanceMetricsSnapshot {
    return { ...this.#snapshot };
  }

  /** How old the last figure is. */
  get ageMs(): number | undefined {
    return this.#lastAt === undefined ? undefined : Math.max(0, this.#now() - this.#lastAt);
  }

  /** Another time of consent, another epoch. Without one nothing is measured. */
  measure(isAllowed: boolean): void {
    this.#forget();
    if (!isAllowed && !this.#snapshot.active) return;
    const epoch = isAllowed ? ++this.#epochs : null;
    this.#snapshot = { active: isAllowed, epoch, revision: this.#snapshot.revision + 1 };
    this.#options.onChanged(this.snapshot);
  }

  record(report: PerformanceReport): void {
    if (report.epoch !== this.#snapshot.epoch) return;
    this.#lastAt = this.#now();
    this.#waiting.push(reportPoint(report, this.#lastAt));
    if (this.#waiting.length >= MOST_TOGETHER) this.#send();
    else this.#timer ??= setTimeout(() => this.#send(), TOGETHER_MS).unref();
  }

  dispose(): void {
    this.#forget();
    this.#snapshot = { active: false, epoch: null, revision: this.#snapshot.revision + 1 };
  }

  #forget(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#waiting = [];
    this.#lastAt = undefined;
  }

  #send(): void {
    const points = this.#waiting;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#waiting = [];
    if (points.length === 0) return;
    const dimensions = this.#options.dimensions();
    const items = points.map(({ at, attributes, ...point }) => ({
      timestamp: at / 1000,
      trace_id: randomBytes(16).toString("hex"),
      ...point,
      attributes: Object.fromEntries(
        Object.entries({ ...attributes, ...dimensions }).map(([key, value]) => [key, { type: "string", value }]),
      ),
    }));
    this.#options.send(
      { sent_at: new Date(this.#now()).toISOString() },
      {
        type: "trace_metric",
        item_count: items.length,
        content_type: "application/vnd.sentry.items.trace-metric+json",
      },
      { version: 2, ingest_settings: { infer_ip: "never", infer_user_agent: "never" }, items },
    );
  }
}
