import { homedir } from "node:os";
import { sep } from "node:path";
import { inspect } from "node:util";
import type { Log } from "#platform/shell.ts";
import { sanitizeCrashText } from "#shared/crash-text.ts";

const LONGEST = 8192;
/** Where it lies elsewhere than most, only the system knows that it is one. */
const home = homedir();
const withoutHome = (text: string): string => (home === sep ? text : text.replaceAll(home + sep, `~${sep}`));

/**
 * The host's log. Each message begins with its area in brackets, as in `log("warning", "[connectors] …")`. What looks
 * like a secret is masked here, whoever logs it.
 */
export function createLog(write: (line: string) => void): Log {
  return (level, message, detail) => {
    const more = detail === undefined ? "" : ` ${typeof detail === "string" ? detail : inspect(detail, { depth: 3 })}`;
    // Quotes within quotes within quotes would hide where a secret ends.
    const text = (message + more).replaceAll(/\\{2,}/g, "\\");
    write(`${new Date().toISOString()} ${level} ${sanitizeCrashText(withoutHome(text), LONGEST)}\n`);
  };
}
