import { useEffect } from "react";
import { startBrowserHost } from "#src/stores/pc-node/index.ts";

/** Lets the connected device's agents reach this computer for as long as the workspace stands. */
export function BrowserHostRuntimeProvider() {
  useEffect(startBrowserHost, []);
  return null;
}
