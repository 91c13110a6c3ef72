import { readCloudHost } from "#shared/cloud-host-address.ts";
import { bindingOf, nextBindings } from "#src/services/devices/index.ts";
import { unlessAborted } from "#shared/unless-aborted.ts";
import { withinTime } from "#shared/within-time.ts";

const LOOKUP_MS = 10_000;

/** Waits until the attempt is given up. */
export const unlessCancelled = <T>(work: Promise<T>, signal: AbortSignal): Promise<T> =>
  unlessAborted(work, signal, () => new Error("connection cancelled"));

/** Looks up a device's public address in the account's list, while other ways are tried. Undefined without one. */
export async function resolveDeferredCloudEndpoint(
  deviceSn: string,
  signal: AbortSignal,
): Promise<{ cloudHost: string; cloudPort: number } | undefined> {
  const lookup = withinTime(LOOKUP_MS, nextBindings(), () => new Error("binding enrichment timed out"));
  const bindings = await unlessCancelled(lookup, signal);
  const { cloud_host, cloud_port: cloudPort } = bindingOf(bindings, deviceSn) ?? {};
  const cloudHost = readCloudHost(cloud_host);
  return cloudHost && cloudPort ? { cloudHost, cloudPort } : undefined;
}
