/** "2026-12-08 07:00:12" on the clocks of a zone. */
export const formatInZone = (at: number, timeZone: string): string =>
  new Intl.DateTimeFormat("sv-SE", { timeZone, dateStyle: "short", timeStyle: "medium" }).format(at);
