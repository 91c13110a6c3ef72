import { readSimulatedHosts, SIMULATED_HOSTS_MARK } from "#shared/simulated-hosts.ts";
import { desktop } from "./desktop.ts";
import { servedSetting } from "./served-setting.ts";

/** Where a plain browser finds a device: one of a simulated home has a public name that nobody else knows. */
export const reachableHost = (host: string): string =>
  desktop() || !host.endsWith(".example")
    ? host
    : (readSimulatedHosts(servedSetting(SIMULATED_HOSTS_MARK))[host] ?? host);
