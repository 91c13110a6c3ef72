import { isExternalAddress } from "#shared/external-addresses.ts";
import { isConnectorDesktopCallbackURL } from "../connectors/callback-address.ts";

/** Who wants to open an address: a page through the bridge, a page that opens a window, or one that navigates away. */
export type LinkSource = "ipc" | "window-open" | "navigation";

/** Whether the operating system may get this address. It then starts whatever application has it. */
export function isAllowedExternalUrl(address: string, source: LinkSource, connectorScheme: string): boolean {
  const lower = address.toLowerCase();
  // One-time password set-up opens only where the user pressed a button for it.
  if (lower.startsWith("otpauth:")) return source === "ipc";
  if (!isExternalAddress(address)) return false;
  if (lower.startsWith(`${connectorScheme}://`)) return isConnectorDesktopCallbackURL(address);
  return true;
}

/** Some mail programs attach whatever file of this computer an address names. */
export function withoutAttachments(address: string): string {
  if (!/^mailto:/i.test(address)) return address;
  const [recipient = "", query = ""] = address.split(/\?(.*)/s);
  const kept = query.split("&").filter((part) => !/^attach/i.test([...new URLSearchParams(part).keys()].join()));
  return [recipient, kept.join("&")].filter(Boolean).join("?");
}

/**
 * The stricter rule for addresses whose opening the page reports to the user: web addresses without credentials, and
 * a mail to the support address that carries a subject at most. Answers the address in its normal form.
 */
export function checkedExternalAddress(address: string, supportAddress: string): URL | undefined {
  const url = URL.parse(address);
  if (!url || url.username || url.password) return undefined;
  if (url.protocol === "http:" || url.protocol === "https:") return url;
  const parameters = [...url.searchParams];
  const isSupportMail =
    url.protocol === "mailto:" &&
    url.pathname === supportAddress &&
    !url.hash &&
    parameters.length <= 1 &&
    parameters.every(([name, value]) => name === "subject" && !/[\r\n]/.test(value));
  return isSupportMail ? url : undefined;
}
