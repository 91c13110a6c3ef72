import { toBase64 } from "#shared/base64.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { readWholeFile } from "../whole-file/read-whole-file.ts";
import { folderOf, resolveAssetViewUrl, rewriteAssetUrls, rewriteCssUrls, rewriteHtmlAssetUrls } from "./page-files.ts";

const MOST_FILES = 200;
const MOST_BYTES = 20 * 1024 * 1024;
const AT_ONCE = 6;
/** Sheets that bring others. */
const MOST_ROUNDS = 4;

const TYPES: Record<string, string> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  bmp: "image/bmp",
  ico: "image/x-icon",
  svg: "image/svg+xml",
  css: "text/css",
  woff: "font/woff",
  woff2: "font/woff2",
  ttf: "font/ttf",
  otf: "font/otf",
};
const typeOf = (path: string): string | undefined => TYPES[path.slice(path.lastIndexOf(".") + 1).toLowerCase()];

/** The files that the page shows, found by a rewriting that changes nothing. */
export function filesOfPage(page: Document, path: string): string[] {
  const found = new Set<string>();
  rewriteAssetUrls(page, path, (file) => {
    if (typeOf(file)) found.add(file);
    return undefined;
  });
  return [...found];
}

type Loaded = Map<string, Uint8Array | undefined>;

async function loadAll(client: LocalServerClient, wanted: readonly string[], loaded: Loaded, signal: AbortSignal) {
  const waiting = wanted.filter((path) => !loaded.has(path)).slice(0, MOST_FILES - loaded.size);
  for (const path of waiting) loaded.set(path, undefined);
  await severalAtOnce(waiting, AT_ONCE, async (path) => {
    const taken = [...loaded.values()].reduce((sum, bytes) => sum + (bytes?.length ?? 0), 0);
    const most = MOST_BYTES - taken;
    if (most <= 0) return;
    const bytes = await readWholeFile(client, path, { most, signal }).catch(() => undefined);
    signal.throwIfAborted();
    loaded.set(path, bytes);
  });
}

/**
 * A page with its pictures and styles written into it, so that it holds no address of the device and none of its tokens.
 */
export async function pageWithFiles(client: LocalServerClient, path: string, page: Document, signal: AbortSignal) {
  const loaded: Loaded = new Map();
  let wanted = filesOfPage(page, path);
  for (let round = 0; round < MOST_ROUNDS && wanted.length; round++) {
    await loadAll(client, wanted, loaded, signal);
    wanted = wanted.flatMap((file) => (typeOf(file) === "text/css" ? filesOfSheet(file, loaded) : []));
  }
  const addresses = new Map<string, string>();
  const addressOf = (file: string, depth = 0): string | undefined => {
    const known = addresses.get(file);
    const bytes = loaded.get(file);
    const type = typeOf(file);
    if (known || !bytes || !type || depth > MOST_ROUNDS) return known;
    const content = type === "text/css" ? sheetWithFiles(file, bytes, (inner) => addressOf(inner, depth + 1)) : bytes;
    const address = `data:${type};base64,${toBase64(content)}`;
    addresses.set(file, address);
    return address;
  };
  return rewriteHtmlAssetUrls(page, path, (file) => addressOf(file));
}

function filesOfSheet(path: string, loaded: Loaded): string[] {
  const found: string[] = [];
  const note = (raw: string) => resolveAssetViewUrl(raw, folderOf(path), (file) => void found.push(file));
  rewriteCssUrls(new TextDecoder().decode(loaded.get(path)), note);
  return found;
}

function sheetWithFiles(path: string, bytes: Uint8Array, addressOf: (file: string) => string | undefined): Uint8Array {
  const resolve = (raw: string) => resolveAssetViewUrl(raw, folderOf(path), addressOf);
  return new TextEncoder().encode(rewriteCssUrls(new TextDecoder().decode(bytes), resolve));
}
