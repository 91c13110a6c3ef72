/** Whether a home's own network can have this IPv4 address, given by its four numbers. */
export const isPrivateIPv4 = ([a = -1, b = -1, ...rest]: readonly number[]): boolean =>
  rest.length === 2 &&
  [a, b, ...rest].every((part) => Number.isInteger(part) && part >= 0 && part <= 255) &&
  (a === 10 || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168));

/** Such an address in its plain form. Undefined for every other text. */
export function privateAddress(text: string): string | undefined {
  const parts = text.split(".").map((part) => (/^\d{1,3}$/.test(part) ? Number(part) : -1));
  return isPrivateIPv4(parts) ? parts.join(".") : undefined;
}
