import { execFile, execFileSync } from "node:child_process";
import { promisify } from "node:util";

/**
 * On a Mac our windows belong to a further instance of the user's own browser, when there is no other one. The system
 * can't tell them apart, and may hand what is meant for the user's instance to ours.
 */
const OPENER_OF_PAGES = `function run() {
  ObjC.import("AppKit");
  const found = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString("https://example.com"));
  return found.isNil() ? "" : found.path.js;
}`;
const asked = ["/usr/bin/osascript", ["-l", "JavaScript", "-e", OPENER_OF_PAGES], { timeout: 5000 }] as const;

/** The application that the user has chosen for pages; empty when the system doesn't say. */
export function userBrowser(): string {
  try {
    return String(execFileSync(...asked)).trim();
  } catch {
    return "";
  }
}

const isOf = (application: string) => (program: string) => application !== "" && program.startsWith(`${application}/`);

/** The user's own browser is left to them where there is another one. */
export const besideUser = (programs: readonly string[], own: string): string | undefined =>
  programs.find((program) => !isOf(own)(program)) ?? programs[0];

/**
 * The command that opens an address. The program itself, without a folder of data, finds the user's own instance or
 * starts it; the system might choose ours.
 */
export const openingOf = (address: string, own: string, ours: string): [program: string, given: string[]] =>
  /^https?:/i.test(address) && isOf(own)(ours) ? [ours, [address]] : ["/usr/bin/open", [address]];

export async function openingNow(address: string, ours: string): Promise<[program: string, given: string[]]> {
  const own = await promisify(execFile)(...asked).then(
    ({ stdout }) => stdout.trim(),
    () => "",
  );
  return openingOf(address, own, ours);
}

/** What somebody wants by whom a page appeared in our browser that it wasn't asked for. */
export function wishBehind(address: string): "page" | "application" | undefined {
  if (/^https?:/i.test(address)) return "page";
  // A click on the icon in the Dock, or a new window by the menu.
  return /^(about:blank|(chrome|edge):\/\/(newtab|new-tab-page)\b.*)?$/i.test(address) ? "application" : undefined;
}
