import type { NasSpace } from "../local-server/domains/files.ts";

type Client = { getNasSpaces: (options?: { includePortableMemory?: boolean }) => Promise<{ spaces: NasSpace[] }> };
type Known = { spaces?: readonly NasSpace[]; at: number; reading?: Promise<readonly NasSpace[]> };

const GOOD_FOR_MS = 1000;
let known = new WeakMap<Client, Known>();

/** What is plugged in at this moment. Checks that come close together share one question to the device. */
export function readLiveExternalSpaces(client: Client, now = Date.now()): Promise<readonly NasSpace[]> {
  const last = known.get(client);
  if (last?.spaces && now - last.at >= 0 && now - last.at < GOOD_FOR_MS) return Promise.resolve(last.spaces);
  if (last?.reading) return last.reading;
  const asked: Known = { at: now };
  asked.reading = client.getNasSpaces({ includePortableMemory: true }).then(
    ({ spaces }) => {
      // Forgotten meanwhile, the answer may be older than what it was forgotten for.
      if (known.get(client) === asked) known.set(client, { spaces, at: Date.now() });
      return spaces;
    },
    (error: unknown) => {
      if (known.get(client) === asked) known.delete(client);
      throw error;
    },
  );
  known.set(client, asked);
  return asked.reading;
}

export const forgetLiveExternalSpaces = (client: Client): void => void known.delete(client);
