const SCHEMES = ["morvanedesktop:", "morvanedesktop-global:"];

export const connectorScheme = (edition: string): string =>
  edition === "global" ? "morvanedesktop-global" : "morvanedesktop";

/** Where a connector's sign-in page returns to: the result of an authorization that was begun with this `state`. */
export function isConnectorDesktopCallbackURL(address: string): boolean {
  const url = URL.parse(address);
  return !!url && SCHEMES.includes(url.protocol) && url.host !== "focus" && !!url.searchParams.get("state");
}

/** Pages that finish in the browser link here to bring the application back to the front. */
export function isFocusAddress(address: string): boolean {
  const url = URL.parse(address);
  return !!url && SCHEMES.includes(url.protocol) && url.host === "focus";
}
