import { lstat } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import type { ExplorerSource } from "#shared/explorer-upload.ts";
import { list, readJson, text } from "#shared/readers.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { withinTime } from "#shared/within-time.ts";
import { askPowerShell } from "../outside-programs/ask-power-shell.ts";

const EXPLORER_SELECTION_TIMEOUT_MS = 10_000;
const MOST_LOOKED_AT = 200;
const MOST_SOURCES = 100;
const LOOKED_AT_ONCE = 8;
const SOURCE_VALIDATION_DEADLINE_MS = 5000;
const STAT_MS = 1000;

/**
 * Asks the Explorer window in front what is selected in it. Each of its tabs counts as a window there, and the desktop as
 * none.
 */
const SCRIPT = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -TypeDefinition '
using System; using System.Runtime.InteropServices;
namespace Morvane {
  [ComImport, Guid("6D5140C1-7436-11CE-8034-00AA006009FA"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IServices { [return: MarshalAs(UnmanagedType.IUnknown)] object Find(ref Guid service, ref Guid kind); }
  [ComImport, Guid("00000114-0000-0000-C000-000000000046"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  public interface IPlace { IntPtr Window(); }
  public static class Front {
    [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
    [DllImport("user32.dll", CharSet = CharSet.Unicode)]
    static extern IntPtr FindWindowEx(IntPtr parent, IntPtr after, string kind, string title);
    public static IntPtr Inner(IntPtr window, string kind) { return FindWindowEx(window, IntPtr.Zero, kind, null); }
    public static IntPtr TabOf(object window) {
      Guid browser = new Guid("000214E2-0000-0000-C000-000000000046");
      return ((IPlace)((IServices)window).Find(ref browser, ref browser)).Window();
    }
  }
}'
$front = [Morvane.Front]::GetForegroundWindow()
$all = (New-Object -ComObject Shell.Application).Windows()
$tabs = @($all | Where-Object { $_.HWND -eq $front.ToInt64() })
$window = $tabs | Select-Object -First 1
if ($tabs.Count -gt 1) {
  $shown = [Morvane.Front]::Inner($front, 'ShellTabWindowClass')
  foreach ($tab in $tabs) { try { if ([Morvane.Front]::TabOf($tab) -eq $shown) { $window = $tab } } catch { } }
}
if (-not $window -and [Morvane.Front]::Inner($front, 'SHELLDLL_DefView') -ne [IntPtr]::Zero) {
  $place = 0
  try { $window = $all.FindWindowSW(0, $null, 8, [ref]$place, 1) } catch { }
}
$paths = @()
if ($window) {
  foreach ($item in $window.Document.SelectedItems()) {
    $paths += $item.Path
    if ($paths.Count -ge ${MOST_LOOKED_AT}) { break }
  }
}
ConvertTo-Json -Compress -InputObject $paths
`;

/** Whatever goes wrong, nothing counts as selected then. */
export async function readExplorerSelection(platform: string): Promise<readonly string[]> {
  if (platform !== "win32") return [];
  const said = await askPowerShell(SCRIPT, EXPLORER_SELECTION_TIMEOUT_MS).catch(() => "");
  return readJson(said, list(text(32_768))) ?? [];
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
  const found: (ExplorerSource | undefined)[] = [];
  const deadline = Date.now() + SOURCE_VALIDATION_DEADLINE_MS;
  await severalAtOnce(paths.slice(0, MOST_LOOKED_AT), LOOKED_AT_ONCE, async (path, at) => {
    if (Date.now() <= deadline) found[at] = await sourceOf(path);
  });
  const keyOf = ({ path }: ExplorerSource) => (platform === "win32" ? path.toLowerCase() : path);
  const unique = new Map<string, ExplorerSource>();
  for (const source of found) if (source && !unique.has(keyOf(source))) unique.set(keyOf(source), source);
  return [...unique.values()].slice(0, MOST_SOURCES);
}
