import type { Launch } from "#platform/services.ts";
import type { Page } from "#platform/shell.ts";
import { connectorCallbackCalls } from "#shared/bridge/connector-calls.ts";
import type { Feature } from "../host.ts";
import { connectorScheme, isConnectorDesktopCallbackURL, isFocusAddress } from "./callback-address.ts";
import { type ConnectorCallbackTarget, createConnectorDesktopCallbackDispatcher } from "./callback-queue.ts";

/**
 * Makes the application the one that opens its own addresses, through which pages in the browser find back to it.
 */
export const connectors: Feature = ({ serve, shell, main, launches, edition, log, settings }) => {
  const scheme = connectorScheme(edition);
  const launch = launchOnFolder(settings["MORVANE_DESKTOP_USER_DATA_DIR"]);
  const handler = shell.native.addressHandler;
  const isOurs = (async () => {
    if (!handler) return false;
    if ((await handler.isDefault(scheme, launch)) || (await handler.becomeDefault(scheme, launch))) return true;
    throw new Error(`another application keeps ${scheme}`);
  })().catch((error: unknown) => {
    log("warning", "[connectors] failed to register desktop callback protocol", error);
    return false;
  });

  const callbacks = createConnectorDesktopCallbackDispatcher();
  let listening: Page | undefined;
  const target = (): ConnectorCallbackTarget | undefined => {
    const window = main.current;
    if (!window) return undefined;
    return {
      isReady: () => !!listening && window.page === listening,
      send: (address) => events.onConnectorCallback(address, window),
      focus: () => main.focus(),
    };
  };
  const events = serve(connectorCallbackCalls, {
    connectorCallbackScheme: async () => ((await isOurs) ? scheme : null),
    connectorCallbacksReady: ({ page, window }) => {
      if (window !== main.current) return;
      listening = page;
      callbacks.flush(target());
    },
  });

  shell.on("open-address", (event) => {
    if (isFocusAddress(event.address)) main.focus();
    else if (!callbacks.dispatch(event.address, target())) return;
    event.refuse();
  });
  // Elsewhere than on macOS the system starts the application once more, with the address behind its name.
  launches.offer((launch) => {
    const address = launch.arguments.find(isConnectorDesktopCallbackURL);
    return address !== undefined && callbacks.dispatch(address, target());
  });
};

/** Whoever runs the application on a folder of its own wants links to find it there. */
function launchOnFolder(folder: string | undefined): Launch | undefined {
  if (!folder || process.platform !== "linux") return undefined;
  const program = [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
  return { program: "/usr/bin/env", arguments: [`MORVANE_DESKTOP_USER_DATA_DIR=${folder}`, ...program] };
}
