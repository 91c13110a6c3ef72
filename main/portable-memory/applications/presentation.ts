import { execFile } from "node:child_process";
import { readFile, stat } from "node:fs/promises";
import { promisify } from "node:util";
import { normalizeApp } from "#shared/memory/exclusions.ts";
import { withinTime } from "#shared/within-time.ts";
import { askPowerShell } from "../../outside-programs/ask-power-shell.ts";
import { installedApps, type Installed } from "./installed.ts";

export type Presentation = { name: string; displayName?: string; iconDataUrl?: string };
export type PresentationSource = {
  scan: () => Promise<Installed[]>;
  /** One for each, in their order; undefined where there is none. */
  icons: (rows: readonly Installed[]) => Promise<(string | undefined)[]>;
};

const MOST_ROWS = 300;
const MOST_NAMES = 32;
const MOST_NAME = 256;
const MOST_JOBS = 2;
const PATIENCE = 5000;
const ICON = /^data:image\/png;base64,[A-Za-z\d+/]+=*$/;
const MOST_ICON = 16_384;
const SESSION = /^[a-zA-Z0-9-]{1,80}$/;
// oxlint-disable-next-line no-control-regex
const NO_NAME = /[\\/\u0000-\u001f\u007f]/;

/** The one program that is called so. A name is never matched by a guess. */
export function resolvePresentation(name: string, rows: readonly Installed[]): Installed | undefined {
  const key = normalizeApp(name);
  const found = rows.filter((row) => normalizeApp(row.name) === key || normalizeApp(row.displayName ?? "") === key);
  return found.length === 1 ? found[0] : undefined;
}

type Session = { id: string; account: string; rows: Promise<Installed[]> | undefined };

/** What programs are called, and their icons. The programs of this computer are looked through once for each page. */
export class AppPresentationService {
  readonly #source: PresentationSource;
  readonly #patience: number;
  #session: Session | undefined;
  #jobs = 0;

  constructor(source: PresentationSource = applicationPresentationSource(), patience = PATIENCE) {
    this.#source = source;
    this.#patience = patience;
  }

  close(id?: string): void {
    if (id === undefined || this.#session?.id === id) this.#session = undefined;
  }

  async installed(account: string | undefined, id: unknown): Promise<Installed[]> {
    const session = this.#open(account, id);
    session.rows ??= this.#job(async () => (await this.#source.scan()).slice(0, MOST_ROWS));
    const rows = await session.rows.catch((error: unknown) => {
      // The next one looks anew.
      session.rows = undefined;
      throw error;
    });
    this.#check(session);
    return rows;
  }

  async query(account: string | undefined, id: unknown, names: unknown): Promise<Presentation[]> {
    const isName = (name: unknown): name is string =>
      typeof name === "string" && name.trim() !== "" && name.length <= MOST_NAME && !NO_NAME.test(name);
    if (!Array.isArray(names) || names.length > MOST_NAMES || !names.every(isName))
      throw new Error("invalid-app-identifiers");
    const rows = await this.installed(account, id);
    const session = this.#session!;
    const wanted = [...new Set(names)].map((name) => ({ name, row: resolvePresentation(name, rows) }));
    const found = wanted.flatMap(({ row }) => row ?? []);
    const icons = found.length ? await this.#job(() => this.#source.icons(found)) : [];
    this.#check(session);
    return wanted.map(({ name, row }) => {
      const icon = row && icons[found.indexOf(row)];
      const isIcon = icon !== undefined && icon.length <= MOST_ICON && ICON.test(icon);
      return { name, ...(row && { displayName: row.displayName ?? row.name }), ...(isIcon && { iconDataUrl: icon }) };
    });
  }

  #open(account: string | undefined, id: unknown): Session {
    if (!account || typeof id !== "string" || !SESSION.test(id)) throw new Error("invalid-app-session");
    if (this.#session?.id !== id || this.#session.account !== account) this.#session = { id, account, rows: undefined };
    return this.#session;
  }

  #check(session: Session): void {
    if (this.#session !== session) throw new Error("app-session-closed");
  }

  /** One that takes too long keeps its place until it ends, so that others don't pile up behind it. */
  #job<T>(work: () => Promise<T>): Promise<T> {
    if (this.#jobs >= MOST_JOBS) return Promise.reject(new Error("app-metadata-busy"));
    this.#jobs++;
    const running = work().finally(() => this.#jobs--);
    return withinTime(this.#patience, running, () => new Error("app-metadata-timeout"));
  }
}

const asPng = (base64: string) => `data:image/png;base64,${base64}`;

/** Both print a list with one icon for each path, as Base64. */
const MAC_APP_ICONS_SCRIPT = `
ObjC.import("AppKit");
function run(paths) {
  return JSON.stringify(paths.map((path) => {
    const size = $.NSMakeSize(32, 32);
    const small = $.NSImage.alloc.initWithSize(size);
    small.lockFocus;
    $.NSWorkspace.sharedWorkspace.iconForFile(path).drawInRect($.NSMakeRect(0, 0, 32, 32));
    const drawn = $.NSBitmapImageRep.alloc.initWithFocusedViewRect($.NSMakeRect(0, 0, 32, 32));
    small.unlockFocus;
    const png = drawn.representationUsingTypeProperties($.NSBitmapImageFileTypePNG, $());
    return ObjC.unwrap(png.base64EncodedStringWithOptions(0));
  }));
}`;
const WINDOWS_ICONS_SCRIPT = `
Add-Type -AssemblyName System.Drawing
$icons = foreach ($path in (ConvertFrom-Json $env:MORVANE_ICON_PATHS)) {
  try {
    $drawn = [Drawing.Icon]::ExtractAssociatedIcon($path).ToBitmap()
    $file = New-Object IO.MemoryStream
    $drawn.Save($file, [Drawing.Imaging.ImageFormat]::Png)
    [Convert]::ToBase64String($file.ToArray())
  } catch { '' }
}
ConvertTo-Json -Compress -InputObject @($icons)`;

const ICONS_MS = 4000;

function iconsIn(said: string, paths: readonly string[]) {
  const icons: unknown = JSON.parse(said);
  return paths.map((_, at) => {
    const icon: unknown = Array.isArray(icons) ? icons[at] : undefined;
    return typeof icon === "string" && icon ? asPng(icon) : undefined;
  });
}

const windowsIcons = (paths: readonly string[]): Promise<string> =>
  askPowerShell(WINDOWS_ICONS_SCRIPT, ICONS_MS, { ...process.env, MORVANE_ICON_PATHS: JSON.stringify(paths) });

async function macIcons(paths: readonly string[]): Promise<string> {
  const given = ["-l", "JavaScript", "-e", MAC_APP_ICONS_SCRIPT, ...paths];
  return (await promisify(execFile)("/usr/bin/osascript", given, { timeout: ICONS_MS, maxBuffer: 1_048_576 })).stdout;
}

const ICON_FOLDERS = ["48x48", "32x32", "64x64", "24x24"].map((size) => `/usr/share/icons/hicolor/${size}/apps`);

/** Programs name their icon, or say where it lies. */
async function linuxIcon({ icon }: Installed): Promise<string | undefined> {
  if (!icon) return undefined;
  const isPlace = icon.startsWith("/");
  const places = isPlace ? [icon] : [...ICON_FOLDERS, "/usr/share/pixmaps"].map((folder) => `${folder}/${icon}.png`);
  for (const place of places.filter((one) => one.endsWith(".png"))) {
    const size = await stat(place)
      .then((found) => found.size)
      .catch(() => Infinity);
    if (size * 1.4 < MOST_ICON) return asPng((await readFile(place)).toString("base64"));
  }
  return undefined;
}

export function applicationPresentationSource(platform: NodeJS.Platform = process.platform): PresentationSource {
  return {
    scan: () => installedApps(platform),
    async icons(rows) {
      if (platform === "linux") return Promise.all(rows.map((row) => linuxIcon(row).catch(() => undefined)));
      const paths = rows.map(({ path = "" }) => path);
      try {
        return iconsIn(await (platform === "darwin" ? macIcons : windowsIcons)(paths), paths);
      } catch {
        return paths.map(() => undefined);
      }
    },
  };
}
