import { join } from "node:path";
import { buildSettings } from "../build-settings.ts";

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { win32: "windows", darwin: "darwin" };

type Place = {
  /** A development build looks here first. */
  setting: string;
  settings: Readonly<Record<string, string | undefined>>;
  packaged?: boolean;
  platform?: NodeJS.Platform;
  arch?: string;
  /** Where a development build has it below "resources", if not where the others lie. */
  inDevelopment?: string;
  /** Holds the folder "resources". */
  folder?: string;
};

/** Where a program lies that comes with the application but isn't part of its code. */
export function outsideProgram(name: string, place: Place): string {
  const { packaged = buildSettings.packaged, platform = process.platform, arch = process.arch } = place;
  const { folder = join(import.meta.dirname, "../..") } = place;
  const suffix = platform === "win32" ? ".exe" : "";
  if (packaged) return join(folder, "resources", `${name}${suffix}`);
  const named = place.settings[place.setting];
  if (named) return named;
  if (place.inDevelopment) return join(folder, "resources", `${place.inDevelopment}${suffix}`);
  const machine = `${SYSTEMS[platform] ?? "linux"}-${arch === "arm64" ? "arm64" : "amd64"}`;
  return join(folder, "resources", name, `${name}-${machine}${suffix}`);
}
