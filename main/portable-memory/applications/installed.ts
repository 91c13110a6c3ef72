import { execFile } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";
import { promisify } from "node:util";
import { normalizeApp } from "#shared/memory/exclusions.ts";
import { isRecord, list, readJson, text } from "#shared/readers.ts";
import { askPowerShell } from "../../outside-programs/ask-power-shell.ts";
import { CATALOG_CAP } from "./observed.ts";

/** A program as the journal calls it, and as people do where the system tells. */
export type Installed = {
  name: string;
  displayName?: string;
  /** Where it lies, and what it calls its icon, where the system says so. */
  path?: string;
  icon?: string;
};

const MOST_ENTRIES = 1024;
const MOST_LOOKED_AT = 2500;
const MOST_NAME = 256;
const PATIENCE = 5000;

const REGISTRY = [
  "HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKLM:\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKLM:\\Software\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKLM:\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths",
  "HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths",
];
const SCRIPT = [
  "[Console]::OutputEncoding = [Text.Encoding]::UTF8",
  `$found = foreach ($key in ${REGISTRY.map((key) => `'${key}'`).join(",")}) {`,
  "  Get-ChildItem $key -ErrorAction SilentlyContinue | Select-Object -First 500 | ForEach-Object {",
  "    $path = $_.GetValue('DisplayIcon'); if (-not $path) { $path = $_.GetValue('') }",
  "    $name = $_.GetValue('DisplayName')",
  // "Microsoft Word" calls itself so only in its own file.
  "    if (-not $name -and $path) {",
  "      $name = (Get-Item -LiteralPath $path.Trim([char]34) -ErrorAction SilentlyContinue).VersionInfo.FileDescription",
  "    }",
  "    [pscustomobject]@{ path = $path; displayName = $name }",
  "  }",
  "}",
  "ConvertTo-Json -Compress -InputObject @($found)",
].join("\n");

const byKey = (found: readonly Installed[]): Installed[] =>
  [...new Map(found.map((one) => [normalizeApp(one.name), one])).values()].slice(0, CATALOG_CAP);

/** Reads what the registry says of programs. Its names for people are never taken for those of the programs. */
export function registryPrograms(json: string): Installed[] {
  let rows: unknown;
  try {
    rows = JSON.parse(json.replace(/^\uFEFF/, ""));
  } catch {
    return [];
  }
  const found = (Array.isArray(rows) ? rows : []).slice(0, MOST_LOOKED_AT).flatMap((row: unknown): Installed[] => {
    const { path = row, displayName } = isRecord(row) ? row : {};
    if (typeof path !== "string" || path.length > 32_767) return [];
    const [, program = ""] = /^"?([^"]+\.exe)"?(?:,\s*-?\d+)?$/i.exec(path.trim()) ?? [];
    const name = win32.basename(program).replace(/\.exe$/i, "");
    if (!win32.isAbsolute(program) || !name || name.length > MOST_NAME) return [];
    const shown = typeof displayName === "string" ? displayName.trim() : "";
    return [{ name, path: program, ...(shown && shown.length <= MOST_NAME && { displayName: shown }) }];
  });
  return byKey(found);
}

/** What the system calls each program when its windows are asked for. It may differ from the name of its file. */
const NAMES_OF_BUNDLES = `function run(places) {
  ObjC.import("Foundation");
  return JSON.stringify(places.map((place) => {
    const bundle = $.NSBundle.bundleWithPath(place);
    const name = bundle.isNil() ? bundle : bundle.objectForInfoDictionaryKey("CFBundleName");
    return name.isNil() ? "" : ObjC.unwrap(name);
  }));
}`;

/** Those of which nothing was told have the name of their file. */
export function macPrograms(places: readonly string[], told: string): Installed[] {
  const names = readJson(told, list(text())) ?? [];
  return byKey(
    places.map((place, at) => {
      const shown = posix.basename(place, ".app");
      const name = names.length === places.length && names[at]?.trim();
      return name && name !== shown ? { name, displayName: shown, path: place } : { name: shown, path: place };
    }),
  );
}

/** What the windows of a program are called stands in its entry; programs without that can't be told apart. */
export const desktopEntryNames = (entries: readonly string[]): Installed[] =>
  byKey(
    entries
      .slice(0, MOST_LOOKED_AT)
      .flatMap((entry) => {
        const valueOf = (key: string) => new RegExp(`^${key}=(.*)$`, "m").exec(entry)?.[1]?.trim() ?? "";
        const [name, displayName, icon] = [valueOf("StartupWMClass"), valueOf("Name"), valueOf("Icon")];
        const isShown = displayName !== "" && displayName.length <= MOST_NAME;
        return name && name.length <= MOST_NAME
          ? [{ name, ...(isShown && { displayName }), ...(icon && { icon }) }]
          : [];
      })
      .toReversed(),
  ).toReversed();

const namesIn = async (folder: string, ending: string) =>
  (await readdir(folder).catch(() => [])).slice(0, MOST_ENTRIES).filter((name) => name.endsWith(ending));

/** Fails where the system doesn't tell in time, as PowerShell when it starts for the first time: then it's worth another try. */
export async function installedApps(platform: NodeJS.Platform = process.platform): Promise<Installed[]> {
  if (platform === "win32") return registryPrograms(await askPowerShell(SCRIPT, PATIENCE));
  if (platform === "darwin") {
    const folders = [
      "/Applications",
      join(homedir(), "Applications"),
      "/System/Applications",
      "/System/Applications/Utilities",
    ];
    const places = await Promise.all(
      folders.map(async (folder) => (await namesIn(folder, ".app")).map((name) => join(folder, name))),
    );
    const given = ["-l", "JavaScript", "-e", NAMES_OF_BUNDLES, ...places.flat()];
    const limits = { timeout: PATIENCE, maxBuffer: 1_048_576 };
    const { stdout } = await promisify(execFile)("/usr/bin/osascript", given, limits).catch(() => ({ stdout: "" }));
    return macPrograms(places.flat(), stdout);
  }
  if (platform !== "linux") return [];
  const folders = [
    "/usr/share/applications",
    "/usr/local/share/applications",
    join(homedir(), ".local/share/applications"),
  ];
  const files = await Promise.all(
    folders.map(async (folder) => (await namesIn(folder, ".desktop")).map((name) => join(folder, name))),
  );
  const read = files
    .flat()
    .slice(0, MOST_LOOKED_AT)
    .map((file) => readFile(file, "utf8").catch(() => ""));
  return desktopEntryNames((await Promise.all(read)).map((entry) => entry.slice(0, 65_536)));
}
