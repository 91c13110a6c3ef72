import { httpStatusOf, LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { ChannelCancelOutcome, ChannelOnboardingStart } from "#src/utils/im-channel/onboarding.ts";
import { currentIMClient, imDeviceKey } from "../channels.ts";

/*
 * Set-ups that nobody waits for any more. A device goes on with them by itself, so each is called off until the device
 * has said so or its time is over. Until then no new code is shown: two scans could make two channels.
 */

type Client = Pick<LocalServerClient, "cancelChannelOnboarding">;
type Leftover = {
  /** Whose it is; another account can't call it off. */
  device: string;
  kind: string;
  /** By `performance.now()`. From then on the device has dropped it by itself. */
  endsAt: number;
};

const AGAIN_MS = 5000;
const LONGEST_MS = 10 * 60_000;
const GONE: readonly unknown[] = [95001, 95019, 404, 410];

const leftovers = new Map<string, Leftover>();

/** A device refuses to call off what has run out. That is as good as done. */
const isGone = (error: unknown): boolean =>
  GONE.includes(httpStatusOf(error)) || (error instanceof LocalServerError && GONE.includes(error.code));

async function callOff(client: Client, kind: string, id: string): Promise<ChannelCancelOutcome | undefined | false> {
  try {
    return (await client.cancelChannelOnboarding(kind, id)).receipt;
  } catch (error) {
    return isGone(error) ? undefined : false;
  }
}

const ofCurrentDevice = () => {
  const device = imDeviceKey();
  const now = performance.now();
  for (const [id, { endsAt }] of leftovers) if (endsAt <= now) leftovers.delete(id);
  return [...leftovers].filter(([, leftover]) => leftover.device === device);
};

let again: ReturnType<typeof setTimeout> | undefined;
async function clear(): Promise<boolean> {
  const client = currentIMClient();
  for (const [id, { kind }] of ofCurrentDevice())
    if (client && (await callOff(client, kind, id)) !== false) leftovers.delete(id);
  const isClear = ofCurrentDevice().length === 0;
  clearTimeout(again);
  if (!isClear) again = setTimeout(() => void clearLeftovers(), AGAIN_MS);
  return isClear;
}

let running: Promise<boolean> | undefined;
/** False while one of them may still be scanned. */
export function clearLeftovers(): Promise<boolean> {
  running ??= clear().finally(() => (running = undefined));
  return running;
}

/** Calls a set-up off, now or as soon as it can be done. */
export async function abandonOnboarding(
  client: Client,
  device: string,
  kind: string,
  { session_id: id, expires_in: seconds }: ChannelOnboardingStart,
): Promise<void> {
  const endsAt = performance.now() + Math.min(seconds === undefined ? LONGEST_MS : seconds * 1000, LONGEST_MS);
  leftovers.set(id, { device, kind, endsAt });
  // The client that began it reaches its device even when the page has moved on to another one.
  if ((await callOff(client, kind, id)) === false) void clearLeftovers();
  else leftovers.delete(id);
}
