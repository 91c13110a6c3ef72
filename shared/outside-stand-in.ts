/**
 * The page that plays outside services in a simulated home, and behind "#" what it plays: hosts, all hosts below a name
 * (".example.com") and schemes ("tg:"), with commas between them.
 */
export const OUTSIDE_STAND_IN_SETTING = "MORVANE_OUTSIDE_STAND_IN";
/** The same for pages in a plain browser. */
export const OUTSIDE_STAND_IN_MARK = "outside-stand-in";

/** Whether one of the names stands for the address. */
export const isPlayedBy = ({ protocol, hostname }: URL, names: readonly string[]): boolean =>
  names.some((name) => {
    if (name.endsWith(":")) return protocol === name;
    return name.startsWith(".") ? hostname.endsWith(name) : name !== "" && hostname === name;
  });

/** What is opened for an address that has passed its own rules: the stand-in for what it plays, or the address itself. */
export function standInFor(address: string, standIn: string | undefined): string {
  const [page = "", played = ""] = (standIn ?? "").split("#");
  const url = URL.parse(address);
  if (!page || !url || !isPlayedBy(url, played.split(","))) return address;
  return `${page}?${new URLSearchParams({ address }).toString()}`;
}
