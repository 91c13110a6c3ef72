import { systemProgram, withoutWindow } from "#platform/windows/without-window.ts";
import { hostTexts } from "#shared/host-texts/host-texts.ts";
import type { Run } from "../outside-programs/run-program.ts";

/** Tells a start from Explorer's menu from every other. */
export const EXPLORER_UPLOAD_ARGUMENT = "--explorer-upload";

const SHELL_REGISTRY_ROOT = String.raw`HKCU\Software\Classes`;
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

/** Adds the entry to the menu of files and folders. It belongs to this user alone. */
export async function registerWindowsExplorerUploadShellVerb(verb: Verb): Promise<void> {
  const { platform = process.platform, locale, executablePath, appPath, packaged, iconPath, run, systemRoot } = verb;
  if (platform !== "win32") return;
  const registry = async (...args: string[]) => {
    const { code, stderr } = await run(systemProgram("reg.exe", systemRoot), args);
    if (code !== 0) throw new Error(stderr.trim() || `reg.exe ended with ${code}`);
  };
  const direct = [executablePath, ...(packaged ? [] : [appPath])].map((path) => `"${path}"`);
  const whole = [...direct, EXPLORER_UPLOAD_ARGUMENT].join(" ");
  const unseen = packaged
    ? undefined
    : withoutWindow({ command: whole, folder: verb.folder, name: "explorer-upload", systemRoot });
  unseen?.write();
  const command = unseen?.command ?? whole;
  const values = {
    MUIVerb: hostTexts(locale).explorer.menu,
    Icon: `"${iconPath}",0`,
    MultiSelectModel: "Player",
    Position: "Bottom",
  };
  await Promise.all(
    TARGETS.map(async (target) => {
      const shell = `${SHELL_REGISTRY_ROOT}\\${target}\\shell`;
      // Usually there is none.
      await registry("delete", `${shell}\\${LEGACY_SHELL_VERB_KEY}`, "/f").catch(() => {});
      const key = `${shell}\\${SHELL_VERB_KEY}`;
      await Promise.all([
        ...Object.entries(values).map(([name, data]) =>
          registry("add", key, "/v", name, "/t", "REG_SZ", "/d", data, "/f"),
        ),
        registry("add", `${key}\\command`, "/ve", "/t", "REG_SZ", "/d", command, "/f"),
      ]);
    }),
  );
}
