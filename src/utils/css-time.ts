/** A duration of a style sheet in milliseconds. The build writes "200ms" as ".2s". */
export function cssTime(value: string): number {
  const time = Number.parseFloat(value);
  return value.trim().endsWith("ms") ? time : time * 1000;
}
