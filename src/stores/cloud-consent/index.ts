import { create } from "zustand";
import {
  type CloudAuthorizationStatus,
  grantCloudAuthorization,
  isCloudAuthorizationUsable,
  readCloudAuthorization,
  revokeCloudAuthorization,
} from "#src/services/cloud-consent/index.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";
import {
  SessionBoundaryError,
  sessionKey,
  standingNow,
  subscribeSessionEpochBoundary,
} from "#src/utils/session/index.ts";
import { windowChannel } from "#src/utils/window-channel.ts";

/** So long the last answer counts without a look at the cloud; then it is looked at beside the work, later before it. */
const FRESH_MS = 60_000;
const LONGEST_MS = 10 * 60_000;

type Known = { status: CloudAuthorizationStatus; at: number } | undefined;
export const useCloudConsentStore = create<{ known: Known }>(() => ({ known: undefined }));

/** Grows whenever something may have changed: what was asked for before says nothing then. */
let generation = 0;
const forget = () => {
  generation += 1;
  useCloudConsentStore.setState({ known: undefined });
};
subscribeSessionEpochBoundary(forget);

/** A no that was said in one window holds for the next message of all others. */
const otherWindows = windowChannel<"changed">("morvane:cloud-consent");
let isListening = false;
function listenOnce(): void {
  if (isListening) return;
  isListening = true;
  otherWindows.hear(forget);
}

const reading = new OneForAll<CloudAuthorizationStatus>();

/** What the cloud says now. */
export function fetchCloudAuthorizationStatus(): Promise<CloudAuthorizationStatus> {
  listenOnce();
  const asked = generation;
  return reading.run(`${sessionKey()} ${asked}`, async () => {
    const status = await readCloudAuthorization();
    if (generation !== asked) throw new SessionBoundaryError();
    useCloudConsentStore.setState({ known: { status, at: Date.now() } });
    return status;
  });
}

async function change(
  work: () => Promise<CloudAuthorizationStatus>,
  isMade: (status: CloudAuthorizationStatus) => boolean,
): Promise<CloudAuthorizationStatus> {
  const { check } = standingNow();
  // From here on nobody may rely on what was.
  forget();
  try {
    const status = await work().catch(async (error: unknown) => {
      check();
      // The answer may be lost, and the change made.
      const now = await readCloudAuthorization().catch(() => undefined);
      if (!now || !isMade(now)) throw error;
      return now;
    });
    check();
    // Whoever has read it meanwhile may have got the state before.
    forget();
    useCloudConsentStore.setState({ known: { status, at: Date.now() } });
    return status;
  } finally {
    otherWindows.tell("changed");
  }
}

export const authorizeCloudModel = (agreementVersion: string): Promise<CloudAuthorizationStatus> =>
  change(() => grantCloudAuthorization(agreementVersion), isCloudAuthorizationUsable);
export const revokeCloudModel = (): Promise<CloudAuthorizationStatus> =>
  change(
    () => revokeCloudAuthorization(),
    ({ authorized }) => !authorized,
  );

/** What is known of it, for a page. */
export const useCloudAuthorization = (): CloudAuthorizationStatus | undefined =>
  useCloudConsentStore(({ known }) => known?.status);

/** True when a message may leave at once. It never says so without the cloud's own word. */
export function mayUseCloudModels(): boolean {
  const { known } = useCloudConsentStore.getState();
  const age = known ? Date.now() - known.at : Infinity;
  if (!known || !isCloudAuthorizationUsable(known.status) || age < 0 || age > LONGEST_MS) return false;
  if (age > FRESH_MS) fetchCloudAuthorizationStatus().catch(() => {});
  return true;
}

let preparedAt = -Infinity;
/** For whoever begins to write: what the cloud says is known by the time the message is sent. */
export function prepareForMessage(): void {
  const { known } = useCloudConsentStore.getState();
  const now = performance.now();
  if ((known && isRecent(known.at, FRESH_MS)) || now - preparedAt < FRESH_MS) return;
  preparedAt = now;
  fetchCloudAuthorizationStatus().catch(() => {});
}
