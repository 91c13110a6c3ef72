import { SECRET_NAMES } from "./known-secrets.ts";
import { quotedValueEnd } from "./quoted-value.ts";
import { REDACTED, redactConnectorSecretText } from "./redact-secrets.ts";

/** Crash and error texts leave the computer or are shown to others, so what is private in them goes first. */
const marker = "<removed>";
const defaultLimit = 1000;

// Runs are bounded, so that no text can make the search slow.
const bearer = /\bBearer\s+[^\s"'`,;]+/gi;
const webToken = /\beyJ[\w-]+(\.[\w-]*)*/g;
const querySecret = /([?&][\w-]{0,40}(?:token|secret|password|signature|ticket|key|code|sig)=)[^&#\s"'`]*/gi;
const mailAddress = /[\w.+%-]{1,64}@[\w.-]*/g;
const name = String.raw`(?:[^\\/:*?"<>|\n]{1,64}(?=[\\/])|[^\\/\s:"'<>|]{1,64})`;
const posixHome = new RegExp(String.raw`/(?:home|Users)/${name}|/root(?![\w-])`, "g");
const windowsHome = new RegExp(String.raw`\b[a-z]:[\\/]+Users[\\/]+${name}`, "gi");
const secretNames = [...SECRET_NAMES, "cookie"].map((one) => one.replaceAll(" ", "[_-]?")).join("|");
const secretAssignment = new RegExp(
  String.raw`([\w-]{0,40}(?:${secretNames})[\w-]{0,40})(?:\\?["'\`])?\s{0,8}[:=]\s{0,8}`,
  "gi",
);

function redactSecretAssignments(value: string): string {
  let result = "";
  let at = 0;
  const prefix = new RegExp(secretAssignment);
  for (let found = prefix.exec(value); found; found = prefix.exec(value)) {
    result += `${value.slice(at, found.index)}${found[1]}=${marker}`;
    at = quotedValueEnd(value, prefix.lastIndex);
    prefix.lastIndex = at;
  }
  return result + value.slice(at);
}

/** The text without credentials, addresses and home folders, at most `limit` characters and "…" long. */
export function sanitizeCrashText(value: string, limit = defaultLimit): string {
  // A cut through a mail address would leave its name.
  const restOfName = /^[\w.+%-]{0,64}@/.exec(value.slice(limit, limit + 65))?.[0] ?? "";
  const clean = redactSecretAssignments(
    redactConnectorSecretText(value.slice(0, limit) + restOfName)
      .replaceAll(REDACTED, marker)
      .replace(bearer, `Bearer ${marker}`)
      .replace(webToken, marker)
      .replace(querySecret, `$1${marker}`)
      .replace(mailAddress, marker)
      .replace(posixHome, "~")
      .replace(windowsHome, "~"),
  );
  return value.length > limit || clean.length > limit ? `${clean.slice(0, limit)}…` : clean;
}
