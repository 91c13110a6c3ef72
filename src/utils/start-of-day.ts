/** When the day of that time began, or one so many days later. Not every day has 24 hours. */
export function startOfDay(time: number, days = 0): number {
  const day = new Date(time);
  day.setHours(0, 0, 0, 0);
  return day.setDate(day.getDate() + days);
}
