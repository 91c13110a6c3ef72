const SERIAL = /^[A-Z0-9_-]{1,64}$/;

/** The one spelling of a device's serial number (trimmed, upper case); undefined when the text is none. */
export function canonicalSn(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const serial = value.trim().toUpperCase();
  return SERIAL.test(serial) ? serial : undefined;
}

/** Under which a map keeps what belongs to a device, however its serial number is spelt. */
export const snKey = (deviceSn: string): string => canonicalSn(deviceSn) ?? deviceSn;

export function snMatches(a: unknown, b: unknown): boolean {
  const serial = canonicalSn(a);
  return serial !== undefined && serial === canonicalSn(b);
}
