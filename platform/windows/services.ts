import { type HeldCalls, HelpedTray, helpedShortcuts, helpedSleep, HelpingProcess } from "../common/helped-services.ts";
import type { Launch, Native } from "../services.ts";
import type { Log } from "../shell.ts";

export type WindowsCalls = HeldCalls & {
  isOpener(scheme: string, command: string): boolean;
  becomeOpener(scheme: string, name: string, command: string): boolean;
};

/** Without a launch, the one that this process began with. */
const ownLaunch = (): Launch => ({
  program: process.execPath,
  arguments: [...process.execArgv, ...process.argv.slice(1, 2)],
});
const commandOf = ({ program, arguments: given }: Launch): string =>
  [program, ...given, "%1"].map((part) => `"${part}"`).join(" ");

/** What Windows gives to a program that the user sees. */
export function windowsServices(
  name: string,
  log: Log,
): Pick<Native, "tray" | "shortcuts" | "addressHandler" | "sleep"> {
  const helping = new HelpingProcess<WindowsCalls>(import.meta.dirname, "tray-and-keys", log);
  return {
    tray: new HelpedTray(helping),
    shortcuts: helpedShortcuts(helping),
    sleep: helpedSleep(helping),
    addressHandler: {
      isDefault: (scheme, launch = ownLaunch()) => helping.now.ask("isOpener", scheme, commandOf(launch)),
      becomeDefault: (scheme, launch = ownLaunch()) => helping.now.ask("becomeOpener", scheme, name, commandOf(launch)),
    },
  };
}
