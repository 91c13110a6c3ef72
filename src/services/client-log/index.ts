export type ClientLogLevel = "debug" | "info" | "warn" | "error";
export type ClientLogScope = { ownerId: string; deviceSn: string };

/** Whose log an entry belongs to that is written later. Nothing is logged yet, so it belongs to nobody. */
export const captureClientLogScope = (): ClientLogScope | undefined => undefined;

export function recordCapturedClientLog(
  _scope: ClientLogScope | undefined,
  _level: ClientLogLevel,
  _category: string,
  _event: string,
  _data: Record<string, unknown>,
): void {}
