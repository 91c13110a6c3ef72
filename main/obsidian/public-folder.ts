import { setTimeout as pause } from "node:timers/promises";

const FOLDER = "/dav/";
/** A way that was opened a moment ago isn't known everywhere yet. */
const WAITS = [0, 500, 1000, 2000, 3000];
const PROBE_MS = 1500;

/** The address of a device's folder from anywhere. Undefined for every other one: a password would go there. */
export function publicFolder(given: string, domain: string | undefined): string | undefined {
  const url = URL.parse(given.trim());
  if (!url || !domain) return undefined;
  const { protocol, hostname, port, username, password, search, hash, pathname } = url;
  const isPlain = protocol === "https:" && !(port || username || password || search || hash);
  if (!isPlain || !hostname.endsWith(`.${domain}`) || !/^\/dav\/?$/.test(pathname)) return undefined;
  return `${url.origin}${FOLDER}`;
}

export async function answersInPublic(address: string, signal: AbortSignal): Promise<boolean> {
  for (const wait of WAITS) {
    await pause(wait, undefined, { signal });
    const limited = AbortSignal.any([signal, AbortSignal.timeout(PROBE_MS)]);
    const answer = await fetch(address, { method: "OPTIONS", redirect: "manual", signal: limited }).catch(
      () => undefined,
    );
    if (answer?.status === 204) return true;
  }
  return false;
}
