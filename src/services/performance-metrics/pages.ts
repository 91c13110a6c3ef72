const AREAS = [
  ["/workspace/chat", "chat"],
  ["/workspace/files", "files"],
  ["/workspace/context", "files"],
  ["/workspace/photos", "photos"],
  ["/workspace/meeting", "meeting"],
  ["/workspace/discover", "discover"],
  ["/workspace/apps", "discover"],
] as const;

/** What kind of page is on show; nothing of its address. */
export const performancePage = (pathname: string, settingsOpen: boolean): string =>
  settingsOpen ? "settings" : (AREAS.find(([path]) => pathname.startsWith(path))?.[1] ?? "other");

/** The same of the page that this window shows now. */
export function performancePageHere(): string {
  const [pathname = "", search = ""] = location.hash.slice(1).split("?");
  return performancePage(pathname, new URLSearchParams(search).has("settings"));
}
