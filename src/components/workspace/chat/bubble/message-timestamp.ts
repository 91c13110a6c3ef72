const LATEST_DATE = 8_640_000_000_000_000;

/** In the digits and the calendar that every interface language shares. */
function partsOf(timestamp: number) {
  const at = new Date(timestamp);
  const two = (part: number) => String(part).padStart(2, "0");
  return {
    year: at.getFullYear(),
    date: `${two(at.getMonth() + 1)}-${two(at.getDate())}`,
    time: `${two(at.getHours())}:${two(at.getMinutes())}`,
  };
}

/** The time of a message, with as much of the date as sets it apart from `asOf`. */
export function formatMessageTimestamp(timestamp: number, asOf: number): string | undefined {
  if (!(timestamp > 0 && timestamp <= LATEST_DATE)) return undefined;
  const own = partsOf(timestamp);
  const reference = partsOf(asOf);
  if (own.year !== reference.year) return `${own.year}-${own.date} ${own.time}`;
  return own.date === reference.date ? own.time : `${own.date} ${own.time}`;
}
