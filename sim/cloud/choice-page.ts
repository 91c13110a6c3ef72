import type { Reply } from "../http/serve.ts";

type ChoicePage = {
  lang: string;
  title: string;
  text: string;
  choices: { label: string; as: string }[];
  otherAddress?: { label: string; confirm: string; type?: "email" | "text" };
  cancel: string;
  /** Where a choice leads, with the page's own query and `as`. */
  action: string;
  query: URLSearchParams;
};

const STYLE = `:root{color-scheme:light dark;font:15px/1.5 system-ui,sans-serif}
body{margin:0;min-height:100vh;display:grid;place-items:center;background:light-dark(#f4f4f2,#171716);color:light-dark(#1d1d1b,#ececea)}
main{box-sizing:border-box;width:min(380px,100vw);padding:32px;border-radius:16px;background:light-dark(#fff,#232321);box-shadow:0 8px 32px #0002}
h1{margin:0 0 4px;font-size:20px}p{margin:0 0 20px;color:light-dark(#6b6b66,#a5a59f)}
form{display:grid;gap:8px}label{display:grid;gap:4px;margin-top:12px;font-size:13px}
button,input{font:inherit;padding:9px 14px;border-radius:10px;border:1px solid light-dark(#dcdcd6,#3c3c38);background:none;color:inherit;text-align:start}
button{cursor:pointer;overflow-wrap:anywhere}button:hover{background:light-dark(#f4f4f2,#2c2c29)}
button.quiet{border-color:transparent;text-align:center}`;

/** One button for each identity; a button without a value declines. */
export function choicePage(page: ChoicePage): Reply {
  const kept = [...page.query]
    .filter(([name]) => name !== "as")
    .map(([name, value]) => `<input type="hidden" name="${escaped(name)}" value="${escaped(value)}">`)
    .join("");
  const form = (content: string) => `<form action="${page.action}">${kept}${content}</form>`;
  const buttons = page.choices.map(
    ({ label, as }) => `<button name="as" value="${escaped(as)}">${escaped(label)}</button>`,
  );
  const other = page.otherAddress;
  const content = `${form(buttons.join(""))}
${other ? form(`<label>${escaped(other.label)}<input name="as" type="${other.type ?? "email"}" required></label><button>${escaped(other.confirm)}</button>`) : ""}
${form(`<button class="quiet">${escaped(page.cancel)}</button>`)}`;
  return simplePage({ ...page, content });
}

/** A page with a title, a text and what else stands on it, as HTML. */
export function simplePage(page: {
  lang: string;
  title: string;
  text: string;
  content?: string;
  status?: number;
}): Reply {
  const html = `<!doctype html><html lang="${page.lang}"><meta charset="utf-8"><link rel="icon" href="data:,"><title>${escaped(page.title)}</title>
<meta name="viewport" content="width=device-width"><style>${STYLE}</style><main><h1>${escaped(page.title)}</h1><p>${escaped(page.text)}</p>
${page.content ?? ""}</main></html>`;
  return { status: page.status ?? 200, headers: { "content-type": "text/html; charset=utf-8" }, bytes: html };
}

export const escaped = (text: string) => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
