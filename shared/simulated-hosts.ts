import { dictionary, filledText, readJson } from "./readers.ts";

/** Public names of devices that a simulated home rents, as JSON with the address of this computer that stands for each. */
export const SIMULATED_HOSTS_SETTING = "MORVANE_SIMULATED_HOSTS";
/** The same for pages in a plain browser. */
export const SIMULATED_HOSTS_MARK = "simulated-hosts";
/** A site of this computer that stands for one of the internet. */
export const SIMULATED_SITE = "library.localhost";

export const readSimulatedHosts = (json: string | undefined): Record<string, string> =>
  readJson(json ?? "", dictionary(filledText(64), 100)) ?? {};
