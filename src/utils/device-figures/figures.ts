import { sizeText } from "../size-text.ts";

const UNITS = ["B", "KB", "MB", "GB", "TB"] as const;

/** What a device reports of its memory, in powers of 1024. Its storage has units of its own. */
export function formatBytes(bytes: number, fractionDigits = 1): string {
  if (!Number.isFinite(bytes) || bytes < 0) return "-";
  let [value, unit] = [bytes, 0];
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024;
  return sizeText(value, unit === 0 ? 0 : fractionDigits, UNITS[unit]!);
}

export type UptimeLabels = { day: string; hour: string; minute: string };

/** The two largest parts of how long a device has been on. */
export function formatUptime(seconds: number, { day, hour, minute }: UptimeLabels): string {
  if (!Number.isFinite(seconds) || seconds <= 0) return "-";
  const whole = Math.trunc(seconds);
  const [days, hours, minutes] = [
    Math.floor(whole / 86_400),
    Math.floor((whole % 86_400) / 3600),
    Math.floor((whole % 3600) / 60),
  ];
  const figure = (count: number, unit: string) => (/^[a-z]/i.test(unit) ? `${count} ${unit}` : `${count}${unit}`);
  if (days > 0) return `${figure(days, day)} ${figure(hours, hour)}`;
  return hours > 0 ? `${figure(hours, hour)} ${figure(minutes, minute)}` : figure(Math.max(1, minutes), minute);
}

export type LinkInterface = { name: string; speed: string; status: string };
const UNPLUGGED = /disconnect|down|unknown|no ?carrier/;

/** The connection that the device works over, with its speed as it reports it. */
export function resolveLinkSpeedText(interfaces: readonly LinkInterface[]): string | null {
  const used = interfaces.find(
    ({ speed, status }) => Number.parseInt(speed.trim(), 10) > 0 && !UNPLUGGED.test(status.toLowerCase()),
  );
  return used ? `${used.name} ${used.speed.trim()}` : null;
}

const twoDigits = (value: number) => String(value).padStart(2, "0");

/** Since when a device has been on. */
export function formatBootedAt(uptimeSeconds: number, now = Date.now()): string {
  if (!Number.isFinite(uptimeSeconds) || uptimeSeconds <= 0) return "-";
  const at = new Date(now - uptimeSeconds * 1000);
  const day = `${at.getFullYear()}/${at.getMonth() + 1}/${at.getDate()}`;
  return `${day} ${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

export const clampPercent = (percent: number): number =>
  Number.isFinite(percent) ? Math.min(100, Math.max(0, percent)) : 0;
