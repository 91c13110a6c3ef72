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
const secretAssignment =
  /([\w-]{0,40}(?:password|passwd|passphrase|secret|token|credential|cookie|authorization|api[_-]?key|private[_-]?key)[\w-]{0,40})(?:\\?["'`])?\s{0,8}[:=]\s{0,8}/gi;

/** The position just behind the value that begins at `start`. */
export function quotedValueEnd(value: string, start: number): number {
  const rest = value.slice(start);
  const wrapped = /^\\(["'`])/.exec(rest)?.[1];
  if (wrapped) {
    const close = new RegExp(String.raw`\\${wrapped}(?=\s*(?:$|[,}\]]))`, "g");
    close.lastIndex = 2;
    return close.exec(rest) ? start + close.lastIndex : value.length;
  }
  const quote = /^["'`]/.exec(rest)?.[0];
  if (!quote) return start + rest.search(/[\s,;&}\]]|$/);
  for (let end = value.indexOf(quote, start + 1); end >= 0; end = value.indexOf(quote, end + 1)) {
    let from = end;
    while (from > start && value[from - 1] === "\\") from--;
    if ((end - from) % 2 === 0) return end + 1;
  }
  return value.length;
}

export function redactSecretAssignments(value: string): string {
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
    (value.slice(0, limit) + restOfName)
      .replace(bearer, `Bearer ${marker}`)
      .replace(webToken, marker)
      .replace(querySecret, `$1${marker}`)
      .replace(mailAddress, marker)
      .replace(posixHome, "~")
      .replace(windowsHome, "~"),
  );
  return value.length > limit || clean.length > limit ? `${clean.slice(0, limit)}…` : clean;
}
