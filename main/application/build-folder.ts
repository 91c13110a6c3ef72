import { join } from "node:path";
import { buildSettings } from "../build-settings.ts";

/** A file that comes with the application for the system's own use, such as an icon. */
export const buildFile = (name: string): string =>
  join(import.meta.dirname, buildSettings.packaged ? "../build" : "../../build", name);
