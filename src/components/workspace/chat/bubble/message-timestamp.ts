const LATEST_DATE = 8_640_000_000_000_000;

/** The time of a message, with as much of the date as sets it apart from `asOf`. */
export function formatMessageTimestamp(timestamp: number, asOf: number, locale: string): string | undefined {
  if (!(timestamp > 0 && timestamp <= LATEST_DATE)) return undefined;
  const format = new Intl.DateTimeFormat(locale, {
    calendar: "gregory",
    numberingSystem: "latn",
    hourCycle: "h23",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
  });
  const partsOf = (time: number) => {
    const parts = Object.fromEntries(format.formatToParts(time).map(({ type, value }) => [type, value]));
    return {
      year: parts["year"],
      date: `${parts["month"]}-${parts["day"]}`,
      time: `${parts["hour"]}:${parts["minute"]}`,
    };
  };
  const own = partsOf(timestamp);
  const reference = partsOf(asOf);
  if (own.year !== reference.year) return `${own.year}-${own.date} ${own.time}`;
  return own.date === reference.date ? own.time : `${own.date} ${own.time}`;
}
