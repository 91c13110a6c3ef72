import type { Log, Shell } from "#platform/shell.ts";
import { addressWithoutContent } from "../log/address-without-content.ts";
import {
  checkedExternalAddress,
  isAllowedExternalUrl,
  type LinkSource,
  withoutAttachments,
} from "./external-addresses.ts";
import { hasMailProgram, type ApplicationNameLookup } from "./mail-program.ts";

type Facts = {
  /** The application's own pages; no other program can show them. */
  origin: string;
  connectorScheme: string;
  supportAddress: string;
  lookup: ApplicationNameLookup | undefined;
};

/** Hands addresses of the pages to the operating system, by the rules for each way in which they come. */
export class OutsideAddresses {
  readonly #open: Shell["native"]["openOutside"];
  readonly #facts: Facts;
  readonly #log: Log;

  constructor(open: Shell["native"]["openOutside"], facts: Facts, log: Log) {
    this.#open = open;
    this.#facts = facts;
    this.#log = log;
  }

  /** True when the system accepted the address. */
  async openAllowedExternalUrl(address: string, source: LinkSource): Promise<boolean> {
    const { origin, connectorScheme } = this.#facts;
    if (!isAllowedExternalUrl(address, source, connectorScheme) || URL.parse(address)?.origin === origin) {
      const shown = addressWithoutContent(address);
      this.#log("warning", `[shell:openExternal] rejected unsupported ${source} url: ${shown}`);
      return false;
    }
    return this.#hand(withoutAttachments(address), source);
  }

  async openExternalChecked(address: string): Promise<boolean> {
    const { supportAddress, lookup } = this.#facts;
    const url = checkedExternalAddress(address, supportAddress);
    if (!url) return false;
    if (url.protocol === "mailto:" && lookup && !(await hasMailProgram(url.href, lookup))) return false;
    return this.#hand(url.href, "ipc");
  }

  /** For an address that has passed the rules of its own feature. True when the system accepted it. */
  handOver(address: string): Promise<boolean> {
    return this.#open(address);
  }

  async #hand(address: string, source: LinkSource): Promise<boolean> {
    try {
      if (await this.handOver(address)) return true;
      this.#log("error", `[shell:openExternal] failed to open ${source} URL`);
    } catch (error) {
      this.#log("error", `[shell:openExternal] failed to open ${source} URL`, error);
    }
    return false;
  }
}
