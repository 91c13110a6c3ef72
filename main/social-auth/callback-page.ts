import { buildSettings } from "../build-settings.ts";

export type CallbackKind = keyof typeof kinds;

/** What became of an authorization, as the browser tells it before its tab closes. */
const kinds = {
  done: {
    icon: "M20 6 9 17l-5-5",
    en: ["You’re signed in", "You can close this page."],
    zh: ["已完成授权", "可以关闭此页面。"],
  },
  cancelled: {
    icon: "M18 6 6 18M6 6l12 12",
    en: ["Signing in was cancelled", "Nothing has changed."],
    zh: ["已取消登录", "未做任何更改。"],
  },
  failed: {
    icon: "M12 8v5m0 3.5v.01",
    en: ["That didn’t work", "Go back to the application and try again."],
    zh: ["未能完成授权", "请返回应用重试。"],
  },
} as const;

const STYLE = `:root{color-scheme:light dark;font:15px/24px system-ui,sans-serif}
body{margin:0;min-height:100vh;display:grid;place-items:center;background:light-dark(#f2f1ed,#0d1215);color:light-dark(#1a2225,#eeede8)}
main{display:grid;justify-items:start;gap:4px;width:min(320px,88vw)}
svg{width:32px;height:32px;margin-bottom:12px;fill:none;stroke:light-dark(#14586c,#7ccbe4);stroke-width:1.75;stroke-linecap:round;stroke-linejoin:round}
h1{margin:0;font-size:22px;line-height:28px}p{margin:0;color:light-dark(#4d575b,#b1b9bb)}
a{margin:24px 0 32px;padding:8px 16px;border-radius:8px;background:light-dark(#14586c,#216d84);color:#fff;font-weight:500;text-decoration:none}
small{color:light-dark(#5c666a,#939c9e)}`;

/** `scheme` brings the application back to the front, where the system opens its addresses. */
export function renderCallbackPage(kind: CallbackKind, lang: string, scheme?: string): string {
  const isChinese = lang === "zh";
  const { icon, ...texts } = kinds[kind];
  const [title, subtitle] = texts[isChinese ? "zh" : "en"];
  const { name } = buildSettings;
  const back = scheme ? `<a href="${scheme}://focus">${isChinese ? "返回 " : "Back to "}${name}</a>` : "";
  return `<!doctype html><html lang="${isChinese ? "zh-CN" : "en"}"><meta charset="utf-8"><title>${name}</title>
<meta name="viewport" content="width=device-width"><style>${STYLE}</style>
<main><svg viewBox="0 0 24 24" aria-hidden="true"><path d="${icon}"/></svg><h1>${title}</h1><p>${subtitle}</p>
${back}<small>${name}</small></main>
<script>setTimeout(() => window.close(), 2500)</script></html>`;
}
