import type { Launch } from "#platform/services.ts";
import type { Shell } from "#platform/shell.ts";
import type { Host } from "../host.ts";
import { connectorScheme } from "./callback-address.ts";

const asked = new WeakMap<Shell, Promise<boolean>>();

/** Makes the application the one that opens its own addresses. False where the system doesn't let it. */
export function openOwnAddresses(host: Pick<Host, "shell" | "edition" | "log" | "settings">): Promise<boolean> {
  const { shell, log } = host;
  const known = asked.get(shell);
  if (known) return known;
  const answer = becomeOpener(host).catch((error: unknown) => {
    log("warning", "[connectors] failed to register desktop callback protocol", error);
    return false;
  });
  asked.set(shell, answer);
  return answer;
}

async function becomeOpener({ shell, edition, settings }: Pick<Host, "shell" | "edition" | "settings">) {
  const scheme = connectorScheme(edition);
  const launch = launchOnFolder(settings["MORVANE_DESKTOP_USER_DATA_DIR"]);
  const handler = shell.native.addressHandler;
  if (!handler) return false;
  if ((await handler.isDefault(scheme, launch)) || (await handler.becomeDefault(scheme, launch))) return true;
  throw new Error(`another application keeps ${scheme}`);
}

/** Whoever runs the application on a folder of its own wants links to find it there. */
function launchOnFolder(folder: string | undefined): Launch | undefined {
  if (!folder || process.platform !== "linux") return undefined;
  const program = [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
  return { program: "/usr/bin/env", arguments: [`MORVANE_DESKTOP_USER_DATA_DIR=${folder}`, ...program] };
}
