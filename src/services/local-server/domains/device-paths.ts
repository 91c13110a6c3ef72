import type { Reader } from "#shared/readers.ts";

/** Absolute, without empty steps or steps to itself or upwards: the device compares such paths as they stand. */
export const isAbsoluteDevicePath = (path: unknown): path is string =>
  typeof path === "string" && path.length <= 8192 && (path === "/" || /^(\/(?!\.\.?(\/|$))[^/\0]+)+$/.test(path));

export const absoluteDevicePath: Reader<string> = (value) => (isAbsoluteDevicePath(value) ? value : undefined);
