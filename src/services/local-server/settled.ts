import { isRecord } from "#shared/readers.ts";
import { pause } from "#src/utils/pause.ts";
import { LocalTransportError } from "./errors.ts";

/** A gateway has given up waiting. What stands behind it may have done the work long ago, or still be at it. */
const GAVE_UP: readonly unknown[] = [408, 502, 504];

/** Failures after which everything is known to be as it was. */
const unchanged = new WeakSet<object>();
/** For whoever knows that a failure has changed nothing, such as that of a mere question. */
export function noteUnchanged<Failure>(error: Failure): Failure {
  if (error instanceof Error) unchanged.add(error);
  return error;
}

/** Whether everything is known to be as it was before the failure. */
export const hasChangedNothing = (error: unknown): boolean => error instanceof Error && unchanged.has(error);

const saysUnknown = (told: unknown): boolean =>
  isRecord(told) && (told["outcome"] === "unknown" || told["status"] === "unknown" || saysUnknown(told["data"]));

/** What the errors of devices and of the cloud's services have, each its own part. */
type Refusal = {
  httpStatus?: unknown;
  status?: unknown;
  code?: unknown;
  data?: unknown;
  failure?: { lastErrorClass?: string | undefined } | undefined;
  mayHaveRun?: unknown;
};

/**
 * What a failed change has come to, on a device and in the cloud alike: true when it may have been made all the same, so
 * that it could happen twice; false when it surely wasn't. Look at what the other side has before you say anything.
 */
export function isUnclear(error: unknown): boolean {
  if (!(error instanceof Error) || hasChangedNothing(error)) return false;
  if (error instanceof LocalTransportError) return error.requestMayHaveReachedServer;
  const { status, httpStatus = status, code, data, failure, mayHaveRun } = error as Refusal;
  if (mayHaveRun === true || error.name === "TimeoutError") return true;
  if (failure?.lastErrorClass === "outcome_unknown" || saysUnknown(data)) return true;
  if (GAVE_UP.includes(httpStatus) || GAVE_UP.includes(code)) return true;
  // With a number of its own the device says what went wrong. Otherwise it may have been anything, at any moment.
  return code === 500 || (httpStatus === 500 && typeof code !== "number");
}

/** Somebody on the way has lost patience. */
function hasTakenLong(error: Error): boolean {
  if (error instanceof LocalTransportError) return error.transportCode === "timeout";
  const { status, httpStatus = status, code } = error as Refusal;
  return error.name === "TimeoutError" || GAVE_UP.includes(httpStatus) || GAVE_UP.includes(code);
}
const SECOND_LOOK_MS = 1000;

/**
 * A change whose answer may get lost. Then `find` looks at what the other side holds. Undefined means that nothing has
 * happened, unless somebody has lost patience: then it may still. A failure means that nobody can tell.
 */
export async function settled<T>(change: () => Promise<T>, find: () => Promise<T | undefined>): Promise<T> {
  try {
    return await change();
  } catch (error) {
    if (!isUnclear(error)) throw error;
    let found: T | undefined;
    try {
      found = await find();
      if (found === undefined && hasTakenLong(error as Error)) {
        await pause(SECOND_LOOK_MS);
        found = await find();
      }
    } catch (failure) {
      console.warn("[settled] nobody can tell whether a change was made:", failure);
      throw error;
    }
    if (found !== undefined) return found;
    // Whoever was waited for in vain may still be at it.
    if (!hasTakenLong(error as Error)) noteUnchanged(error);
    throw error;
  }
}

/** The same for a change that either holds or doesn't: `isSo` asks the other side. */
export async function settledIf(change: () => Promise<unknown>, isSo: () => Promise<boolean>): Promise<void> {
  await settled(change, async () => (await isSo()) || undefined);
}

/** Makes something new, once. After a lost answer it is the one that wasn't in the list before. */
export async function madeOnce<T>(
  make: () => Promise<T>,
  list: () => Promise<readonly T[]>,
  { idOf, isIt }: { idOf: (one: T) => unknown; isIt: (one: T) => boolean },
): Promise<T> {
  const before = new Set((await list()).map(idOf));
  return settled(make, async () => (await list()).find((one) => isIt(one) && !before.has(idOf(one))));
}

type Removal = {
  remove: () => Promise<unknown>;
  read: () => Promise<unknown>;
  /** Whether a failure of either says that there is no such thing. */
  isMissing: (error: unknown) => boolean;
};

/** Removes something. It is done also when somebody else was faster. */
export async function removed({ remove, read, isMissing }: Removal): Promise<void> {
  const isThere = (error: unknown) => {
    if (!isMissing(error)) throw error;
    return false;
  };
  const isGone = async () => !(await read().then(() => true, isThere));
  await settledIf(remove, isGone).catch(isThere);
}
