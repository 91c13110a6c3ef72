import { homedir } from "node:os";
import { join } from "node:path";
import { buildSettings } from "../build-settings.ts";
import { outsideProgram } from "../outside-programs/outside-program.ts";
import type { CodexFiles } from "./codex.ts";
import type { WorkBuddyFiles } from "./json-hosts.ts";

type Settings = Readonly<Record<string, string | undefined>>;

export type AiHostPlaces = {
  quarn: string;
  /** The system started the application from a copy that won't last. */
  translocated: boolean;
  /** The tool server needs this file, too. */
  windowsRuntime: string | undefined;
  codex: CodexFiles;
  claude: string;
  workbuddy: WorkBuddyFiles;
  homeDir: string;
};

const workbuddyApplications = (home: string, settings: Settings): string[] => {
  if (process.platform === "win32")
    return [join(settings["LOCALAPPDATA"] ?? join(home, "AppData", "Local"), "Programs", "WorkBuddy")];
  if (process.platform === "darwin")
    return ["/Applications/WorkBuddy.app", join(home, "Applications", "WorkBuddy.app")];
  return ["/opt/WorkBuddy", join(home, ".local/share/WorkBuddy")];
};

/** Looked up anew each time: agents are installed and moved while the application runs. */
export function aiHostPlaces(settings: Settings): AiHostPlaces {
  const homeDir = homedir();
  const codexHome = settings["CODEX_HOME"]?.trim() || join(homeDir, ".codex");
  const system = process.env["SystemRoot"];
  return {
    quarn: outsideProgram("quarn", { setting: "MORVANE_QUARN_BIN", settings }),
    translocated: import.meta.dirname.includes("/AppTranslocation/"),
    windowsRuntime: buildSettings.packaged && system ? join(system, "System32", "vcruntime140.dll") : undefined,
    codex: { homeDir: codexHome, configPath: join(codexHome, "config.toml") },
    claude: join(settings["CLAUDE_CONFIG_DIR"]?.trim() || homeDir, ".claude.json"),
    workbuddy: {
      configPaths: [".codebuddy.json", ".codebuddy/mcp.json"].map((name) => join(homeDir, name)),
      appPaths: workbuddyApplications(homeDir, settings),
    },
    homeDir,
  };
}
