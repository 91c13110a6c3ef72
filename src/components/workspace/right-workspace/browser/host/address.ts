import { plainScheme } from "#src/utils/plain-typed.ts";

/** What somebody types into an address bar, as an address of the web. */
export function normalizeBrowserAddress(typed: string): string | undefined {
  const text = plainScheme(typed);
  const isWeb = /^https?:\/\//i.test(text);
  if (!text || (!isWeb && /^[a-z][a-z0-9+.-]*:\/\//i.test(text))) return undefined;
  const address = isWeb ? text : `https://${text}`;
  if (!URL.canParse(address)) return undefined;
  const { protocol, hostname, href } = new URL(address);
  return ["http:", "https:"].includes(protocol) && hostname ? href : undefined;
}
