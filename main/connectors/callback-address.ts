const SCHEMES = ["morvanedesktop:", "morvanedesktop-global:"];
const STATE = /^[A-Za-z0-9_-]{16,128}$/;
const LONGEST = 4096;

export const connectorScheme = (edition: string): string =>
  edition === "global" ? "morvanedesktop-global" : "morvanedesktop";

/** Where a connector's sign-in page returns to: the result of an authorization that was begun with this `state`. */
export function isConnectorDesktopCallbackURL(address: string): boolean {
  const url = address.length <= LONGEST ? URL.parse(address) : null;
  if (!url || !SCHEMES.includes(url.protocol) || url.username || url.password) return false;
  const states = url.searchParams.getAll("state");
  return `${url.host}${url.pathname}` === "connectors/callback" && states.length === 1 && STATE.test(states[0] ?? "");
}

/** Pages that finish in the browser link here to bring the application back to the front. */
export function isFocusAddress(address: string): boolean {
  const url = URL.parse(address);
  return !!url && SCHEMES.includes(url.protocol) && url.host === "focus";
}
