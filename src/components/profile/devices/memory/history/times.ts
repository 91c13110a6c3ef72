import { dateText } from "#src/utils/formats.ts";

export const timeOf = (time: number): string =>
  dateText(time, { hour: "2-digit", minute: "2-digit", hourCycle: "h23" });

const noonOf = (day: string) => new Date(`${day}T12:00:00`);

const thisYear = () => new Date().getFullYear();

/** "Monday, 7 December", and the year when it is another one. */
export function longDay(day: string): string {
  const date = noonOf(day);
  const year = date.getFullYear() === thisYear() ? {} : ({ year: "numeric" } as const);
  return dateText(date, { weekday: "long", day: "numeric", month: "long", ...year });
}

/** "Mon" and "7", or "7 Nov" in another month than this. */
export function shortDay(day: string): { weekday: string; date: string } {
  const [date, now] = [noonOf(day), new Date()];
  const isThisMonth = date.getMonth() === now.getMonth() && date.getFullYear() === thisYear();
  return {
    weekday: dateText(date, { weekday: "short" }),
    date: isThisMonth ? String(date.getDate()) : dateText(date, { day: "numeric", month: "short" }),
  };
}
