import type { Page } from "#platform/shell.ts";
import { connectorCallbackCalls } from "#shared/bridge/connector-calls.ts";
import type { Feature } from "../host.ts";
import { connectorScheme, isConnectorDesktopCallbackURL, isFocusAddress } from "./callback-address.ts";
import { type ConnectorCallbackTarget, createConnectorDesktopCallbackDispatcher } from "./callback-queue.ts";
import { openOwnAddresses } from "./own-scheme.ts";

/**
 * Makes the application the one that opens its own addresses, through which pages in the browser find back to it.
 */
export const connectors: Feature = (host) => {
  const { serve, shell, main, launches, edition } = host;
  const scheme = connectorScheme(edition);
  const isOurs = openOwnAddresses(host);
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
