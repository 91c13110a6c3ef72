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

export type Command = [program: string, given: string[]];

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
 * Reaches the user's own instance of our browser, or starts it: the one without a folder of data. It has to be a new
 * process, for the system would take ours, and one of the system's, or the terminal of this one would answer for it.
 */
function ownInstance(ours: string, given: string[]): Command {
  const [application] = /^.+?\.app(?=\/)/.exec(ours) ?? [];
  if (!application) return [ours, given];
  return ["/usr/bin/open", ["-n", "-a", application, ...(given.length > 0 ? ["--args", ...given] : [])]];
}

/** The command that opens an address in the application that the user has for it. */
export const openingOf = (address: string, own: string, ours: string): Command =>
  /^https?:/i.test(address) && isOf(own)(ours) ? ownInstance(ours, [address]) : ["/usr/bin/open", [address]];

export async function openingNow(address: string, ours: string): Promise<Command> {
  const own = await promisify(execFile)(...asked).then(
    ({ stdout }) => stdout.trim(),
    () => "",
  );
  return openingOf(address, own, ours);
}

type Around = { ours: string; isShown: boolean };

/**
 * What follows from a page that appeared in our browser without being asked for. `isShown` tells whether the application
 * has a window on the screen.
 */
export function answerUnasked(address: string, { ours, isShown }: Around): Command | "called" | undefined {
  // The system has chosen this program for it. Asked once more, it might choose our instance again, for ever.
  if (/^https?:/i.test(address)) return ownInstance(ours, [address]);
  // A click on the icon in the Dock, or a new window by the menu. A page's own link in a new tab has no address yet.
  if (!/^(about:blank|(chrome|edge):\/\/(newtab|new-tab-page)\b.*)$/i.test(address)) return undefined;
  // Whoever sees the application already wants the browser itself.
  return isShown ? ownInstance(ours, []) : "called";
}
