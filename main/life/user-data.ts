import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";

const CAPTURE_SCOPE = "chat-ux-packaged-capture/v1";
const GLOBAL_FOLDER = "Morvane Tolv Global";

type Build = { packaged: boolean; edition: string | undefined; applicationData: string };
type Environment = Readonly<Record<string, string | undefined>>;

export type UserData = {
  /** Undefined leaves the usual folder in place. */
  path: string | undefined;
  /** A packaged build that records itself into a folder of its own. */
  packagedCapture: boolean;
};

/** Where all data of the user lives. Throws when the environment asks for something that can't be meant. */
export function configureDesktopUserDataPath(build: Build, environment: Environment): UserData {
  const folder = environment["MORVANE_DESKTOP_USER_DATA_DIR"]?.trim() ?? "";
  const scope = environment["MORVANE_DESKTOP_USER_DATA_SCOPE"]?.trim();
  const packagedCapture = build.packaged && scope === CAPTURE_SCOPE;
  if (build.packaged && !packagedCapture) {
    const isGlobal = editionOf(build, environment) === "global";
    return { path: isGlobal ? join(build.applicationData, GLOBAL_FOLDER) : undefined, packagedCapture };
  }
  if (!folder) {
    if (packagedCapture) throw new Error("packaged capture userData scope requires a directory");
    return { path: undefined, packagedCapture };
  }
  if (!isAbsolute(folder)) throw new Error("MORVANE_DESKTOP_USER_DATA_DIR must be an absolute path");
  return { path: folder, packagedCapture };
}

/** "global" or another word that chooses texts and update channel; empty for the plain edition. */
export function editionOf(build: Pick<Build, "edition">, environment: Environment): string {
  return build.edition ?? (environment["MORVANE_EDITION"] ?? "").trim().toLowerCase();
}

/** Where the system keeps the data of applications. */
export function applicationDataFolder(platform: string, environment: Environment): string {
  if (platform === "darwin") return join(homedir(), "Library", "Application Support");
  if (platform === "win32") return environment["APPDATA"] ?? join(homedir(), "AppData", "Roaming");
  return environment["XDG_CONFIG_HOME"] || join(homedir(), ".config");
}
