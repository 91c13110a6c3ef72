const TYPES: Readonly<Record<string, string>> = {
  html: "text/html; charset=utf-8",
  js: "text/javascript; charset=utf-8",
  mjs: "text/javascript; charset=utf-8",
  css: "text/css; charset=utf-8",
  json: "application/json; charset=utf-8",
  svg: "image/svg+xml",
  png: "image/png",
  jpg: "image/jpeg",
  webp: "image/webp",
  ico: "image/x-icon",
  woff2: "font/woff2",
  wasm: "application/wasm",
  mp3: "audio/mpeg",
  mp4: "video/mp4",
};

/**
 * What holds for every page. Which scripts run in it the page says itself; frames for pages that somebody else has drawn
 * allow more than ours do.
 */
const PAGE_RULES = "object-src 'none'; base-uri 'none'; frame-ancestors 'self'";

/** How a file of the built pages is answered, whoever serves them. `search` is the query of its address. */
export function pageFileHeaders(path: string, search: string): Record<string, string> {
  // Built files carry a hash in their name, and models have theirs behind it; all else must always be the newest.
  const lasting = /[\\/]assets[\\/][^\\/]+-[\w-]{8}\.\w+$/.test(path) || /^\??v=[\da-f]{8}$/.test(search);
  return {
    "x-content-type-options": "nosniff",
    ...(path.endsWith(".html") && { "content-security-policy": PAGE_RULES }),
    "content-type": TYPES[path.slice(path.lastIndexOf(".") + 1)] ?? "application/octet-stream",
    "cache-control": lasting ? "max-age=31536000, immutable" : "no-cache",
  };
}
