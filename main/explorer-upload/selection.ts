import { lstat } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import type { ExplorerSource } from "#shared/explorer-upload.ts";
import { systemProgram } from "#platform/windows/without-window.ts";
import { list, readJson, text } from "#shared/readers.ts";
import { withinTime } from "#shared/within-time.ts";
import type { Run } from "../outside-programs/run-program.ts";

const MOST_LOOKED_AT = 200;
const MOST_SOURCES = 100;
const SOURCE_STAT_CONCURRENCY = 8;
const SOURCE_VALIDATION_DEADLINE_MS = 5000;
const STAT_MS = 1000;

/** Asks the Explorer window in front what is selected in it. */
const SCRIPT = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -Namespace Morvane -Name Front -MemberDefinition '[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();'
$front = [Morvane.Front]::GetForegroundWindow().ToInt64()
$window = (New-Object -ComObject Shell.Application).Windows() | Where-Object { $_.HWND -eq $front } | Select-Object -First 1
$paths = @()
if ($window) { foreach ($item in $window.Document.SelectedItems()) { $paths += $item.Path } }
ConvertTo-Json -Compress -InputObject $paths
`;

/** Whatever goes wrong, nothing counts as selected then. */
export async function readExplorerSelection(
  platform: string,
  run: Run,
  systemRoot: string | undefined,
): Promise<readonly string[]> {
  if (platform !== "win32") return [];
  const powershell = systemProgram("WindowsPowerShell\\v1.0\\powershell.exe", systemRoot);
  const script = Buffer.from(SCRIPT, "utf16le").toString("base64");
  try {
    const { stdout } = await run(powershell, ["-NoProfile", "-NonInteractive", "-EncodedCommand", script]);
    return readJson(stdout, list(text(32_768))) ?? [];
  } catch {
    return [];
  }
}

async function sourceOf(given: string): Promise<ExplorerSource | undefined> {
  if (!given || given.includes("\0") || !isAbsolute(given) || given.toLowerCase().endsWith(".lnk")) return undefined;
  const path = resolve(given);
  try {
    const found = await withinTime(STAT_MS, lstat(path), () => new Error("too slow"));
    return found.isDirectory() || found.isFile() ? { path, isDirectory: found.isDirectory() } : undefined;
  } catch {
    return undefined;
  }
}

/** The files and folders among what was selected, in its order. A sleeping network drive doesn't hold the others up. */
export async function validateExplorerUploadSourcePaths(
  paths: readonly string[],
  platform: string,
): Promise<ExplorerSource[]> {
  const looked = paths.slice(0, MOST_LOOKED_AT);
  const found: (ExplorerSource | undefined)[] = [];
  const deadline = Date.now() + SOURCE_VALIDATION_DEADLINE_MS;
  const entries = looked.entries();
  const work = async () => {
    for (const [at, path] of entries) {
      if (Date.now() > deadline) return;
      found[at] = await sourceOf(path);
    }
  };
  await Promise.all(Array.from({ length: SOURCE_STAT_CONCURRENCY }, work));
  const keyOf = ({ path }: ExplorerSource) => (platform === "win32" ? path.toLowerCase() : path);
  const unique = new Map<string, ExplorerSource>();
  for (const source of found) if (source && !unique.has(keyOf(source))) unique.set(keyOf(source), source);
  return [...unique.values()].slice(0, MOST_SOURCES);
}
