import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { mayHaveHappened } from "./refusals.ts";

/** No answer came, and the cloud can't tell either. */
export class UnconfirmedError extends Error {
  override readonly name = "UnconfirmedError";
}
/** No answer came, and the cloud says that everything is as before. */
export class NothingChangedError extends Error {
  override readonly name = "NothingChangedError";
}

/**
 * Makes a change once. Where no answer tells of it, what the cloud knows by now counts. That may not be enough to tell: then
 * `holds` answers undefined. `isRepeated` says that an earlier try has got no answer either.
 */
export async function settle(
  change: () => Promise<unknown>,
  holds: () => Promise<boolean | undefined>,
  isRepeated = false,
): Promise<void> {
  try {
    await change();
  } catch (error) {
    const isUnknown = mayHaveHappened(error);
    if (error instanceof SessionBoundaryError || !(isUnknown || isRepeated)) throw error;
    const happened = await holds().catch((failure: unknown) => {
      throw failure instanceof SessionBoundaryError ? failure : new UnconfirmedError();
    });
    if (happened) return;
    if (!isUnknown) throw error;
    throw happened === undefined ? new UnconfirmedError() : new NothingChangedError();
  }
}
