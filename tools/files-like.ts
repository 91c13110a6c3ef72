import { globSync } from "node:fs";

/** The files below a folder that have such names, written with slashes on every system. */
export const filesLike = (pattern: string | string[], folder: string, exclude: string[] = []): string[] =>
  globSync(pattern, { cwd: folder, exclude }).map((file) => file.replaceAll("\\", "/"));
