import { execFile } from "node:child_process";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { AddressHandler, Launch } from "../services.ts";
import type { Log } from "../shell.ts";
import { stateFile } from "../state-file.ts";

const run = promisify(execFile);
const PATIENCE = 10_000;
const applications = () => join(process.env["XDG_DATA_HOME"] || join(homedir(), ".local/share"), "applications");

/** Without a launch, the one that this process began with. */
const ownLaunch = (): Launch => ({
  program: process.execPath,
  arguments: [...process.execArgv, ...process.argv.slice(1, 2)],
});

/** The system opens an address by starting the application with it; the running one then hears of a further start. */
export function addressHandler(name: string, log: Log): AddressHandler {
  const entryOf = (scheme: string) => {
    const file = `${scheme}.desktop`;
    return { file, stored: stateFile(join(applications(), file), (content) => content, log) };
  };
  return {
    async isDefault(scheme, launch = ownLaunch()) {
      const { file, stored } = entryOf(scheme);
      // The application may have moved since it was entered.
      if (!stored.exists() || stored.read() !== desktopEntry(name, scheme, launch)) return false;
      const asked = ["query", "default", `x-scheme-handler/${scheme}`];
      return (await run("xdg-mime", asked, { timeout: PATIENCE })).stdout.trim() === file;
    },
    async becomeDefault(scheme, launch = ownLaunch()) {
      const { file, stored } = entryOf(scheme);
      stored.write(desktopEntry(name, scheme, launch));
      await run("xdg-mime", ["default", file, `x-scheme-handler/${scheme}`], { timeout: PATIENCE });
      return this.isDefault(scheme, launch);
    },
  };
}

function desktopEntry(name: string, scheme: string, { program, arguments: given }: Launch): string {
  return [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Exec=${[program, ...given].map(quoted).join(" ")} %u`,
    "NoDisplay=true",
    "Terminal=false",
    `MimeType=x-scheme-handler/${scheme};`,
    "",
  ].join("\n");
}

/**
 * The file's own rules take one layer of backslashes, those of a command the other. Some openers know no quotes, so plain
 * parts stand without.
 */
const quoted = (part: string): string =>
  /^[\w./:=@+-]+$/.test(part)
    ? part
    : `"${part.replaceAll("%", "%%").replace(/["`$\\]/g, "\\$&")}"`.replaceAll("\\", "\\\\");
