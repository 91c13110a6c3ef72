import type { Feature } from "../host.ts";
import { connectorScheme, isFocusAddress } from "./callback-address.ts";

/**
 * Makes the application the one that opens its own addresses, through which pages in the browser find back to it.
 */
export const connectors: Feature = ({ shell, main, edition, log }) => {
  const scheme = connectorScheme(edition);
  const handler = shell.native.addressHandler;
  if (handler) {
    void (async () => {
      if (await handler.isDefault(scheme)) return;
      if (!(await handler.becomeDefault(scheme))) throw new Error(`another application keeps ${scheme}`);
    })().catch((error: unknown) => log("warning", "[connectors] failed to register desktop callback protocol", error));
  }
  shell.on("open-address", (event) => {
    if (!isFocusAddress(event.address)) return;
    event.refuse();
    main.focus();
  });
};
