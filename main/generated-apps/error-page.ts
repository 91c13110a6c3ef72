import type { ServerResponse } from "node:http";
import { hostLanguage, hostTexts } from "#shared/host-texts/host-texts.ts";

const plain = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

const errorPage = (language: string, title: string, detail: string): string => `<!doctype html>
<html lang="${language}"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${plain(title)}</title>
<style>:root { color-scheme: light dark } body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: light-dark(#f2f1ed, #0d1215);
color: light-dark(#1a2225, #eeede8); font: 15px/24px system-ui, sans-serif } main { max-width: 420px; margin: 16px; padding: 24px; border-radius: 12px;
background: light-dark(#fefefd, #151a1d) } h1 { margin: 0; font-size: 16px } p { margin: 6px 0 0; color: light-dark(#4d575b, #b1b9bb) }</style>
<main><h1>${plain(title)}</h1><p>${plain(detail)}</p></main></html>`;

/** For programs, which name no language. */
const pages = {
  403: ["无法访问", "This address only accepts requests from this computer."],
  503: ["设备未连接", "请先在 Morvane 客户端里连接设备，然后刷新本页。"],
  409: ["这个地址属于另一台设备", "当前客户端连的不是这台设备。切回那台设备后本页即可继续使用。"],
  400: ["地址无效", "The requested path is not valid for this app."],
  502: ["打不开这个应用", "设备没有响应。确认客户端仍连着设备后再刷新。"],
} as const;
export type ErrorStatus = keyof typeof pages;

/** `script` runs in the page, in frames that tell ours what went wrong. */
export function sendErrorPage(response: ServerResponse, status: ErrorStatus, script = ""): void {
  const asked = /^[a-z]{2}[\w-]*/i.exec(response.req.headers["accept-language"] ?? "")?.[0];
  const own = hostTexts(asked ?? "").appPage[status];
  const [title, detail] = asked ? [own.title, own.text] : pages[status];
  const page = errorPage(asked ? hostLanguage(asked) : "zh-CN", title, detail);
  const headers = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
  response.writeHead(status, headers).end(page + script);
}
