import { inspect } from "node:util";
import type { Log } from "#platform/shell.ts";
import { withoutSecrets } from "./without-secrets.ts";

/**
 * The host's log. Each message begins with its area in brackets, as in `log("warning", "[connectors] …")`. What looks
 * like a secret is masked here, whoever logs it.
 */
export function createLog(write: (line: string) => void): Log {
  return (level, message, detail) => {
    const more = detail === undefined ? "" : ` ${typeof detail === "string" ? detail : inspect(detail, { depth: 3 })}`;
    write(`${new Date().toISOString()} ${level} ${withoutSecrets(message + more)}\n`);
  };
}
