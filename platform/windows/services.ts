import {
  type HeldCalls,
  HelpedTray,
  helpedSessionEnd,
  helpedShortcuts,
  helpedSleep,
  HelpingProcess,
} from "../common/helped-services.ts";
import type { Launch, Native } from "../services.ts";
import type { Log } from "../shell.ts";
import { withoutWindow } from "./without-window.ts";

export type WindowsCalls = HeldCalls & {
  isOpener(scheme: string, command: string): boolean;
  becomeOpener(scheme: string, name: string, command: string): boolean;
};

/** Without a launch, the one that this process began with. */
const ownLaunch = (): Launch => ({
  program: process.execPath,
  arguments: [...process.execArgv, ...process.argv.slice(1, 2)],
});

/** What Windows gives to a program that the user sees. `folder` is for what that needs on the disk. */
export function windowsServices(
  name: string,
  folder: string,
  log: Log,
): Pick<Native, "tray" | "shortcuts" | "addressHandler" | "sleep" | "sessionEnd"> {
  const startOf = (scheme: string, { program, arguments: given }: Launch) =>
    withoutWindow({
      command: [program, ...given].map((part) => `"${part}"`).join(" "),
      takesAddress: true,
      folder,
      name: `open-${scheme}`,
    });
  const helping = new HelpingProcess<WindowsCalls>(import.meta.dirname, "tray-and-keys", log);
  return {
    tray: new HelpedTray(helping),
    shortcuts: helpedShortcuts(helping),
    sleep: helpedSleep(helping),
    sessionEnd: helpedSessionEnd(helping),
    addressHandler: {
      async isDefault(scheme, launch = ownLaunch()) {
        const start = startOf(scheme, launch);
        return start.isWritten() && (await helping.now.ask("isOpener", scheme, start.command));
      },
      async becomeDefault(scheme, launch = ownLaunch()) {
        const start = startOf(scheme, launch);
        start.write();
        return helping.now.ask("becomeOpener", scheme, name, start.command);
      },
    },
  };
}
