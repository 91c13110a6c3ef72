import type { ServerResponse } from "node:http";
import { hostLanguage, hostTexts } from "#shared/host-texts/host-texts.ts";

const plain = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

const errorPage = (language: string, title: string, detail: string): string => `<!doctype html>
<html lang="${language}"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${plain(title)}</title>
<style>:root { color-scheme: light dark } body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: light-dark(#f2f1ed, #0d1215);
color: light-dark(#1a2225, #eeede8); font: 15px/24px system-ui, sans-serif } main { max-width: 420px; margin: 16px; padding: 24px; border-radius: 12px;
background: light-dark(#fefefd, #151a1d) } h1 { margin: 0; font-size: 16px } p { margin: 6px 0 0; color: light-dark(#4d575b, #b1b9bb) }</style>
<main><h1>${plain(title)}</h1><p>${plain(detail)}</p></main></html>`;

export type ErrorStatus = 400 | 403 | 409 | 502 | 503;
/** Programs name no language. They get the Chinese page, with these in the place of its words. */
const forPrograms: Partial<Record<ErrorStatus, string>> = {
  403: "This address only accepts requests from this computer.",
  400: "The requested path is not valid for this app.",
};

/** `script` runs in the page, in frames that tell ours what went wrong. */
export function sendErrorPage(response: ServerResponse, status: ErrorStatus, script = ""): void {
  const asked = /^[a-z]{2}[\w-]*/i.exec(response.req.headers["accept-language"] ?? "")?.[0];
  const language = asked ? hostLanguage(asked) : "zh-CN";
  const { title, text } = hostTexts(language).appPage[status];
  const page = errorPage(language, title, (!asked && forPrograms[status]) || text);
  const headers = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
  response.writeHead(status, headers).end(page + script);
}
