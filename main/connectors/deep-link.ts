import type { Launch } from "#platform/services.ts";
import type { Feature } from "../host.ts";
import { connectorScheme, isFocusAddress } from "./callback-address.ts";

/**
 * Makes the application the one that opens its own addresses, through which pages in the browser find back to it.
 */
export const connectors: Feature = ({ shell, main, edition, log, settings }) => {
  const scheme = connectorScheme(edition);
  const launch = launchOnFolder(settings["MORVANE_DESKTOP_USER_DATA_DIR"]);
  const handler = shell.native.addressHandler;
  if (handler) {
    void (async () => {
      if (await handler.isDefault(scheme, launch)) return;
      if (!(await handler.becomeDefault(scheme, launch))) throw new Error(`another application keeps ${scheme}`);
    })().catch((error: unknown) => log("warning", "[connectors] failed to register desktop callback protocol", error));
  }
  shell.on("open-address", (event) => {
    if (!isFocusAddress(event.address)) return;
    event.refuse();
    main.focus();
  });
};

/** Whoever runs the application on a folder of its own wants links to find it there. */
function launchOnFolder(folder: string | undefined): Launch | undefined {
  if (!folder || process.platform !== "linux") return undefined;
  const program = [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
  return { program: "/usr/bin/env", arguments: [`MORVANE_DESKTOP_USER_DATA_DIR=${folder}`, ...program] };
}
