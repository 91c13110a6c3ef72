/**
 * When something happens that comes every week, on a day (Sunday is 0) at an hour: the next time, or one that is so many
 * weeks away from it.
 */
export function weekly(now: number, day: number, hour: number, weeks = 0): string {
  const time = new Date(now);
  time.setUTCHours(hour, 0, 0, 0);
  const days = (day - time.getUTCDay() + 7) % 7 || (time.getTime() > now ? 0 : 7);
  time.setUTCDate(time.getUTCDate() + days + 7 * weeks);
  return time.toISOString();
}
