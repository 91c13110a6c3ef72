import { finite, flag, mapped, nullable, oneOf, optional, or, type ReadBy, record, text, time } from "./readers.ts";

const amount = or(
  mapped(finite, (value) => Math.max(0, value)),
  0,
);

/** How far a download is. What isn't a number counts as nothing. */
export const updateProgress = record({
  percent: or(
    mapped(finite, (percent) => Math.min(100, Math.max(0, percent))),
    0,
  ),
  transferred: amount,
  total: amount,
  bytesPerSecond: amount,
});

/** What is known of updates of the whole application. */
export const desktopUpdateSnapshot = record({
  phase: oneOf(
    "idle",
    "checking",
    "available",
    "not-available",
    "downloading",
    "downloaded",
    "restarting",
    "error",
    "unsupported",
  ),
  channel: text(64),
  currentVersion: text(64),
  update: nullable(record({ version: text(64) })),
  progress: nullable(updateProgress),
  /** What was downloaded is installed when the application quits. */
  installOnQuit: flag,
  lastCheckedAt: nullable(time),
  error: nullable(text(16_384)),
});
export type DesktopUpdateSnapshot = ReadBy<typeof desktopUpdateSnapshot>;

/** Newer pages that the next start of the application shows. */
export const pendingRendererUpdate = record({ pending: flag, version: optional(text(64)) });
export type PendingRendererUpdate = ReadBy<typeof pendingRendererUpdate>;

export const updatesSnapshot = record({ app: desktopUpdateSnapshot, renderer: pendingRendererUpdate });
export type UpdatesSnapshot = ReadBy<typeof updatesSnapshot>;
