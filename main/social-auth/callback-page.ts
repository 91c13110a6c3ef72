import { fillText, hostLanguage, hostTexts } from "#shared/host-texts/host-texts.ts";
import { buildSettings } from "../build-settings.ts";

/** What became of an authorization, as the browser tells it before its tab closes. */
const icons = {
  done: "M20 6 9 17l-5-5",
  cancelled: "M18 6 6 18M6 6l12 12",
  failed: "M12 8v5m0 3.5v.01",
};
export type CallbackKind = keyof typeof icons;

const STYLE = `:root{color-scheme:light dark;font:15px/24px system-ui,sans-serif}
body{margin:0;min-height:100vh;display:grid;place-items:center;background:light-dark(#f2f1ed,#0d1215);color:light-dark(#1a2225,#eeede8)}
main{display:grid;justify-items:start;gap:4px;width:min(320px,88vw)}
svg{width:32px;height:32px;margin-bottom:12px;fill:none;stroke:light-dark(#14586c,#7ccbe4);stroke-width:1.75;stroke-linecap:round;stroke-linejoin:round}
h1{margin:0;font-size:22px;line-height:28px}p{margin:0;color:light-dark(#4d575b,#b1b9bb)}
a{margin:24px 0 32px;padding:8px 16px;border-radius:8px;background:light-dark(#14586c,#216d84);color:#fff;font-weight:500;text-decoration:none}
small{color:light-dark(#5c666a,#939c9e)}`;

/** `scheme` brings the application back to the front, where the system opens its addresses. */
export function renderCallbackPage(kind: CallbackKind, lang: string, scheme?: string): string {
  const texts = hostTexts(lang).signedIn;
  const { title, text } = texts[kind];
  const { name } = buildSettings;
  const back = scheme ? `<a href="${scheme}://focus">${fillText(texts.back, { name })}</a>` : "";
  return `<!doctype html><html lang="${hostLanguage(lang)}"><meta charset="utf-8"><title>${name}</title>
<meta name="viewport" content="width=device-width"><style>${STYLE}</style>
<main><svg viewBox="0 0 24 24" aria-hidden="true"><path d="${icons[kind]}"/></svg><h1>${title}</h1><p>${text}</p>
${back}<small>${name}</small></main>
<script>setTimeout(() => window.close(), 2500)</script></html>`;
}
