import type { Reader } from "#shared/readers.ts";

/** Absolute, without steps to itself or upwards: what the device compares as it stands. */
export function isAbsoluteDevicePath(path: unknown): path is string {
  if (typeof path !== "string" || path.length > 8192 || !path.startsWith("/") || path.includes("\0")) return false;
  return (
    path === "/" ||
    path
      .slice(1)
      .split("/")
      .every((segment) => segment !== "" && segment !== "." && segment !== "..")
  );
}

export const absoluteDevicePath: Reader<string> = (value) => (isAbsoluteDevicePath(value) ? value : undefined);

export const isInside = (path: string, root: string): boolean =>
  path === root || path.startsWith(root === "/" ? root : `${root}/`);
