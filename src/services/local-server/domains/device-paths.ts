import type { Reader } from "#shared/readers.ts";
import { normalizeNasPath } from "../file-addresses.ts";

/** Absolute, without empty steps or steps to itself or upwards: the device compares such paths as they stand. */
export const isAbsoluteDevicePath = (path: unknown): path is string =>
  typeof path === "string" && path.length <= 8192 && (path === "/" || /^(\/(?!\.\.?(\/|$))[^/\0]+)+$/.test(path));

export const absoluteDevicePath: Reader<string> = (value) => (isAbsoluteDevicePath(value) ? value : undefined);

/** The path of one file or folder that is to be changed. A path that got lost on the way would mean all of them. */
export function changedPath(path: string): string {
  const normalized = normalizeNasPath(path);
  if (normalized === "/") throw new Error("the root of a device can't be changed");
  return normalized;
}

/** A name, and not a way to another folder. */
export function plainName(name: string): string {
  if (name === "" || name === "." || name === ".." || /[/\0]/.test(name))
    throw new Error("this can't be the name of a file");
  return name;
}
