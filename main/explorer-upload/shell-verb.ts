import { join } from "node:path";
import { systemProgram, withoutWindow } from "#platform/windows/without-window.ts";
import { hostTexts } from "#shared/host-texts/host-texts.ts";
import { writeAtomic } from "../files/atomic-file.ts";
import type { Run } from "../outside-programs/run-program.ts";

/** Tells a start from Explorer's menu from every other. */
export const EXPLORER_UPLOAD_ARGUMENT = "--explorer-upload";

const SHELL_REGISTRY_ROOT = String.raw`HKEY_CURRENT_USER\Software\Classes`;
const SHELL_VERB_KEY = "MorvaneTolvUpload";
const LEGACY_SHELL_VERB_KEY = "MorvaneUpload";
const TARGETS = ["*", "Directory", "Folder"];

type Verb = {
  platform?: string;
  locale: string;
  executablePath: string;
  appPath: string;
  packaged: boolean;
  iconPath: string;
  /** For what the entry needs on the disk. */
  folder: string;
  systemRoot?: string | undefined;
  run: Run;
};

const quoted = (text: string): string => `"${text.replace(/[\\"]/g, "\\$&")}"`;

/** Adds the entry to the menu of files and folders. It belongs to this user alone. */
export async function registerWindowsExplorerUploadShellVerb(verb: Verb): Promise<void> {
  const { platform = process.platform, locale, executablePath, appPath, packaged, iconPath, folder, run } = verb;
  const { systemRoot } = verb;
  if (platform !== "win32") return;
  const direct = [executablePath, ...(packaged ? [] : [appPath])].map((path) => `"${path}"`);
  const whole = [...direct, EXPLORER_UPLOAD_ARGUMENT].join(" ");
  const unseen = packaged ? undefined : withoutWindow({ command: whole, folder, name: "explorer-upload", systemRoot });
  unseen?.write();
  const command = unseen?.command ?? whole;
  const values = {
    MUIVerb: hostTexts(locale).explorer.menu,
    Icon: `"${iconPath}",0`,
    MultiSelectModel: "Player",
    Position: "Bottom",
  };
  const entries = TARGETS.flatMap((target) => {
    const shell = `${SHELL_REGISTRY_ROOT}\\${target}\\shell`;
    return [
      `[-${shell}\\${LEGACY_SHELL_VERB_KEY}]`,
      `[${shell}\\${SHELL_VERB_KEY}]`,
      ...Object.entries(values).map(([name, data]) => `${quoted(name)}=${quoted(data)}`),
      `[${shell}\\${SHELL_VERB_KEY}\\command]`,
      `@=${quoted(command)}`,
    ];
  });
  // A program for each value would keep the computer busy for seconds, just when the first window is to come.
  const file = join(folder, "explorer-upload.reg");
  const lines = ["\uFEFFWindows Registry Editor Version 5.00", "", ...entries, ""];
  await writeAtomic(file, Buffer.from(lines.join("\r\n"), "utf16le"));
  const { code, stderr } = await run(systemProgram("reg.exe", systemRoot), ["import", file]);
  if (code !== 0) throw new Error(stderr.trim() || `reg.exe ended with ${code}`);
}
