import { extname } from "node:path";

export type Invocation = { file: string; args: readonly string[]; isVerbatim: boolean };

/** Everything that the command interpreter would understand in its own way. */
const SPECIAL = /([()\][%!^"`<>&|;, *?])/g;
const caret = (text: string) => text.replace(SPECIAL, "^$1");

/** One argument as programs on Windows take their line apart. */
function quoted(argument: string): string {
  const slashes = argument.replace(/(?<!\\)(\\*)"/g, '$1$1\\"').replace(/(?<!\\)(\\+)$/, "$1$1");
  return `"${slashes}"`;
}

/** Command scripts run only in the interpreter. They hand their arguments on, so those are read twice. */
export function commandInterpreterInvocation(
  file: string,
  args: readonly string[],
  platform = process.platform,
  interpreter = process.env["ComSpec"] ?? "cmd.exe",
): Invocation {
  const isScript = platform === "win32" && [".cmd", ".bat"].includes(extname(file).toLowerCase());
  if (!isScript) return { file, args, isVerbatim: false };
  const line = [caret(file.replaceAll("/", "\\")), ...args.map((argument) => caret(caret(quoted(argument))))].join(" ");
  return { file: interpreter, args: ["/d", "/s", "/c", `"${line}"`], isVerbatim: true };
}
