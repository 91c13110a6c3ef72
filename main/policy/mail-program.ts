import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** Answers the name of the application that the system has for an address; empty when it has none. */
export type ApplicationNameLookup = (address: string) => Promise<string>;

const BROWSER = /browser|chrom|firefox|edge|safari|opera|brave|vivaldi/;
const BROWSER_ADDRESSES = ["https://example.com/", "http://example.com/"];

/**
 * Whether a mail link leads to a program that writes mails. Many systems name the browser instead, which then shows
 * an empty page. When the system can't tell, the link is offered.
 */
export async function hasMailProgram(mailAddress: string, lookup: ApplicationNameLookup): Promise<boolean> {
  const nameFor = async (address: string) => (await lookup(address)).trim().toLowerCase();
  let name: string;
  try {
    name = await nameFor(mailAddress);
  } catch {
    return true;
  }
  if (!name || BROWSER.test(name)) return false;
  const browsers = await Promise.all(BROWSER_ADDRESSES.map((address) => nameFor(address).catch(() => undefined)));
  return !browsers.includes(name);
}

/** Only Linux desktops answer this to a plain program. */
export function applicationNameLookup(platform: string): ApplicationNameLookup | undefined {
  if (platform !== "linux") return undefined;
  return async (address) => {
    const scheme = new URL(address).protocol.slice(0, -1);
    const asked = await promisify(execFile)("xdg-mime", ["query", "default", `x-scheme-handler/${scheme}`], {
      timeout: 3000,
    });
    return asked.stdout;
  };
}
