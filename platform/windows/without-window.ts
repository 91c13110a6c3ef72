import { join, win32 } from "node:path";
import { stateFile } from "../state-file.ts";

/**
 * A program of Windows itself, and none of the same name from elsewhere: by its name alone one in the current folder would
 * come first, and Explorer starts the application in a folder of the user, as that of downloads.
 */
export const systemProgram = (name: string, systemRoot = process.env["SystemRoot"]): string =>
  systemRoot ? win32.join(systemRoot, "System32", name) : win32.basename(name);

/** For programs that read in the letters of the system's language: a path may have others. */
export const inPlainLetters = (json: string): string =>
  json.replace(/[^ -~]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`);

/** The system puts an address in the place of this. */
const GIVEN = '"%1"';
/** It stays one argument, whatever letters it has, and nothing in it is taken for the name of a setting. */
const ADDRESS = String.raw`' "' + WScript.Arguments(0).replace(/"/g, "%22").replace(/%(?![0-9a-f]{2})/gi, "%25") + '"'`;

type Start = {
  /** What is started, with its arguments. */
  command: string;
  /** Whether an address follows that the system gives. */
  takesAddress?: boolean;
  /** What this needs on the disk: a folder, and a name in it. */
  folder: string;
  name: string;
  systemRoot?: string | undefined;
};

type UnseenStart = {
  /** Leads there, once the script is written. */
  command: string;
  isWritten: () => boolean;
  write: () => void;
};

/**
 * Node is a program of the console, for which the system opens a black window. Windows' own host of scripts has none, and
 * starts it hidden.
 */
export function withoutWindow({ command, takesAddress = false, folder, name, systemRoot }: Start): UnseenStart {
  const path = join(folder, `${name}.js`);
  const text = inPlainLetters(JSON.stringify(command));
  const script = `new ActiveXObject("WScript.Shell").Run(${text}${takesAddress ? ` + ${ADDRESS}` : ""}, 0, false);\r\n`;
  const file = stateFile(path, String, () => {});
  const isWritten = () => file.read() === script;
  const parts = [`"${systemProgram("wscript.exe", systemRoot)}"`, "//B", "//Nologo", "//E:JScript", `"${path}"`];
  return {
    command: [...parts, ...(takesAddress ? [GIVEN] : [])].join(" "),
    isWritten,
    write() {
      if (!isWritten()) file.write(script);
    },
  };
}
