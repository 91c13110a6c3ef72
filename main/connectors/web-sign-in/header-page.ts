import { hostLanguage, hostTexts } from "#shared/host-texts/host-texts.ts";
import type { ConnectorWebSessionPolicy } from "./adapter.ts";

const SIGNS: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };
const escaped = (text: string) => text.replace(/[&<>"']/g, (sign) => SIGNS[sign] ?? "");

const STYLE = `:root{color-scheme:light dark;font:15px/1.6 system-ui,sans-serif}
body{margin:0;background:light-dark(#f2f1ed,#0d1215);color:light-dark(#1a2225,#eeede8)}
header{display:flex;flex-wrap:wrap;align-items:baseline;gap:4px 12px;padding:14px 24px;background:light-dark(#fefefd,#151a1d);border-bottom:1px solid light-dark(#0001,#fff2)}
span{color:light-dark(#4d575b,#b1b9bb)}span.warning{color:light-dark(#8a5600,#f2b95a)}
main{padding:32px 24px}p{margin:0 0 20px;overflow-wrap:anywhere}
a{display:inline-block;padding:6px 16px;border-radius:8px;background:light-dark(#14586c,#216d84);color:#fff;text-decoration:none}
a:focus-visible{outline:3px solid light-dark(#0a5f75,#7ccbe4);outline-offset:2px}`;

type Shown = Pick<ConnectorWebSessionPolicy, "service" | "securityNotice" | "loginURL">;

/**
 * What the sign-in window shows before the service's own page, which nothing can be drawn over. It needs no script and
 * loads nothing. Without a warning it goes on by itself.
 */
export function shellHTML({ service, securityNotice, loginURL }: Shown, locale: string): string {
  const { host } = new URL(loginURL);
  const texts = hostTexts(locale).webSignIn;
  const title = texts.title[service];
  const goesOn = securityNotice ? "" : `<meta http-equiv="refresh" content="1;url=${escaped(loginURL)}">`;
  return `<!doctype html><html lang="${hostLanguage(locale)}"><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">${goesOn}
<meta name="viewport" content="width=device-width"><title>${escaped(title)}</title><style>${STYLE}</style>
<header><b>${escaped(title)}</b><span${securityNotice ? ' class="warning"' : ""}>${escaped(securityNotice ? texts.notEncrypted : texts.temporary)}</span></header>
<main><p>${escaped(host)}</p><a href="${escaped(loginURL)}">${escaped(texts.goOn)}</a></main></html>`;
}
