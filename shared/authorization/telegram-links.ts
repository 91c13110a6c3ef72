const LONGEST = 4096;
const BOT = /^[A-Za-z][A-Za-z0-9_]{3,31}$/;
const START = /^[A-Za-z0-9_-]{16,64}$/;
const LINK_HOST = "t.me";

/** A link that starts a bot, in its one normal form; null for anything else. */
export function validateTelegramStartLink(value: unknown): string | null {
  if (typeof value !== "string" || !value || value.length > LONGEST) return null;
  const url = URL.parse(value.trim());
  if (!url || url.protocol !== "https:" || url.hostname !== LINK_HOST) return null;
  if (url.username || url.password || url.port || url.hash) return null;
  const bot = url.pathname.slice(1);
  const [first, ...more] = url.searchParams;
  if (!BOT.test(bot) || !first || more.length || first[0] !== "start" || !START.test(first[1])) return null;
  return `https://${LINK_HOST}/${bot}?start=${encodeURIComponent(first[1])}`;
}

/** A link that Telegram's own program opens, in its one normal form; null for anything else. */
export function normalizeTelegramDesktopUrl(value: unknown): string | null {
  const url = typeof value === "string" ? URL.parse(value.trim()) : null;
  if (!url || url.protocol !== "tg:" || url.host !== "resolve" || url.pathname || url.hash) return null;
  if (url.username || url.password) return null;
  return areBotParameters(url.searchParams) ? `tg://resolve?${url.searchParams.toString()}` : null;
}

function areBotParameters(parameters: URLSearchParams): boolean {
  const [domain, start, ...more] = parameters;
  if (more.length || domain?.[0] !== "domain" || !/^[A-Za-z0-9_]+$/.test(domain[1])) return false;
  return !start || (start[0] === "start" && /^[A-Za-z0-9_-]+$/.test(start[1]));
}
