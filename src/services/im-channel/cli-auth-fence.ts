import { filledText, isRecord, openRecord, within } from "#shared/readers.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";

/*
 * Several windows can begin and end the same authorization. Every change carries a number that is higher than all before, so
 * that the device knows which came last.
 */

export type CLIAuthAttemptToken = { client_id: string; sequence: number };
/** No number could be drawn; nothing may be sent without one. */
export class CLIAuthFenceStorageError extends Error {}

const LOCK = "morvane-cli-auth-fence-v1";
const LAST = Number.MAX_SAFE_INTEGER;
const fence = openRecord({
  version: within(1, 1),
  clientId: filledText(),
  sequence: within(0, LAST),
});

function stored() {
  const value = storage.getObject(STORAGE_KEYS.cliAuthFence);
  const read = fence(value);
  // What a newer version has added stays.
  return read && isRecord(value) ? { ...value, ...read } : undefined;
}

/** Those of another client are never compared with these. */
function newClientID(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return `web-${[...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}

function allocate(): CLIAuthAttemptToken {
  const last = stored() ?? { version: 1, clientId: newClientID(), sequence: 0 };
  if (last.sequence === LAST) throw new CLIAuthFenceStorageError();
  const next = { ...last, sequence: last.sequence + 1 };
  storage.setObject(STORAGE_KEYS.cliAuthFence, next);
  return { client_id: next.clientId, sequence: next.sequence };
}

/** The next number, which no other window gets. Without locks among windows there is none. */
export async function nextCLIAuthAttemptToken(): Promise<CLIAuthAttemptToken> {
  const locks = navigator.locks as LockManager | null | undefined;
  if (!locks) throw new CLIAuthFenceStorageError();
  try {
    return await locks.request(LOCK, async () => {
      const next = allocate();
      // A number that was forgotten would be drawn again, and the device wouldn't take it.
      await storage.onDisk();
      return next;
    });
  } catch (error) {
    throw error instanceof CLIAuthFenceStorageError ? error : new CLIAuthFenceStorageError();
  }
}

/** The last number that any window has drawn. It draws none. */
export function currentCLIAuthAttemptToken(): CLIAuthAttemptToken | undefined {
  const last = stored();
  return last && last.sequence > 0 ? { client_id: last.clientId, sequence: last.sequence } : undefined;
}
