/** A page of the workspace, and no app: its back button would only lead on. */
export const safeReturnTo = (from: unknown): string | undefined =>
  typeof from === "string" && /^\/workspace(?=[/?#]|$)(?!\/apps\/)/.test(from) ? from : undefined;

const addressOf = ({ pathname, search, hash }: URL): string => pathname + search + hash;

/**
 * The page of now, for a back button. It may have one itself; that of the page before goes, or each address would hold the
 * whole way that the user has come.
 */
export function wayBackTo(href: string): string {
  const page = URL.parse(href, "http://page");
  const before = URL.parse(page?.searchParams.get("from") ?? "", "http://page");
  if (!page || !before?.searchParams.has("from")) return href;
  before.searchParams.delete("from");
  page.searchParams.set("from", addressOf(before));
  return addressOf(page);
}
