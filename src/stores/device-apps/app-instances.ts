import { isRecord } from "#shared/readers.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { LocalServerError, LocalTransportError } from "#src/services/local-server/errors.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { pause } from "#src/utils/pause.ts";

type Instance = Pick<DeviceApp, "name" | "created_at">;

/** Several apps may have had a name one after the other; only the time at which one was made tells them apart. */
export const isUsableCreatedAt = (createdAt: string): boolean => Date.parse(createdAt) > 0;

/** That time, for the host. */
export function madeAtOf(app: Pick<Instance, "created_at"> | undefined): number | undefined {
  return app && isUsableCreatedAt(app.created_at) ? Date.parse(app.created_at) : undefined;
}

export const findAppInstance = <App extends Instance>(apps: readonly App[], { name, created_at }: Instance) =>
  apps.find((app) => app.name === name && Date.parse(app.created_at) === Date.parse(created_at));

/** The app that has this name now; others may have had it before. */
export const findLiveApp = (apps: readonly DeviceApp[] | undefined, name: string): DeviceApp | undefined =>
  apps?.find((app) => app.name === name && app.state !== "recycled");

export const isNasAppErrorCode = (error: unknown, code: number): boolean =>
  error instanceof LocalServerError && error.code === code;

const TOO_MANY_APPS = 20_009;
export function nasAppLimitFromError(error: unknown): { max: number | undefined } | undefined {
  if (!(error instanceof LocalServerError) || error.code !== TOO_MANY_APPS) return undefined;
  const max = isRecord(error.data) ? Number(error.data["max"]) : Number.NaN;
  return { max: Number.isSafeInteger(max) ? max : undefined };
}

export type MutationOutcome = "done" | "failed" | "unknown";
const SECOND_LOOK_MS = 1000;

/**
 * What became of a change whose request failed: its answer may only have got lost. `verify` looks at the device, and
 * throws when that can't tell.
 */
export async function resolveMutationOutcome(
  error: unknown,
  verify: () => Promise<boolean>,
  secondLookMs = SECOND_LOOK_MS,
): Promise<MutationOutcome> {
  const mayHaveRun = isUnclear(error);
  if (error instanceof LocalTransportError && !mayHaveRun) return "failed";
  const wasRefused = error instanceof LocalServerError && !mayHaveRun;
  try {
    if (await verify()) return "done";
    if (wasRefused) return "failed";
    // It may still be at work.
    await pause(secondLookMs);
    return (await verify()) ? "done" : "failed";
  } catch {
    return wasRefused ? "failed" : "unknown";
  }
}
