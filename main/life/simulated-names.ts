import dns from "node:dns";
import { syncBuiltinESMExports } from "node:module";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { readSimulatedHosts, SIMULATED_HOSTS_SETTING } from "#shared/simulated-hosts.ts";

type Lookup = typeof dns.lookup;

/**
 * Devices of a simulated home that are rented in the cloud have public names that nobody else knows. Answers where the
 * browser finds them.
 */
export function knowSimulatedNames(settings: Readonly<Record<string, string | undefined>>): Record<string, string> {
  if (settings[SIMULATED_HOME_SETTING] !== "1") return {};
  const known = readSimulatedHosts(settings[SIMULATED_HOSTS_SETTING]);
  const lookup = dns.lookup as (name: string, ...rest: unknown[]) => void;
  dns.lookup = ((name: string, ...rest: unknown[]) => lookup(known[name] ?? name, ...rest)) as Lookup;
  syncBuiltinESMExports();
  return Object.fromEntries(
    Object.entries(known).map(([name, address]) => [`${name}:${DEVICE_API_PORT}`, `${address}:${DEVICE_API_PORT}`]),
  );
}
