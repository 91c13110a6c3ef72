import { cut, endOf } from "#shared/cut.ts";
import { filterProviderText, isMenuHost, labelKey, normalizeVisibleText } from "./visible-text.ts";

export type ContentType = "canvas" | "terminal" | "code" | "document" | "search" | "chat" | "text";

const has = (text: string, ...words: string[]) => words.some((word) => text.includes(word));

const known = new Map<string, ContentType>();
const MOST_KNOWN = 2000;

/** What a window is for. Asked for each event of a day, of which thousands come from one window. */
export function contentTypeFor(app: string, title: string): ContentType {
  const key = `${app}\n${title}`;
  const type = known.get(key) ?? findContentType(app, title);
  if (known.size >= MOST_KNOWN) known.clear();
  known.set(key, type);
  return type;
}

function findContentType(app: string, title: string): ContentType {
  const program = app.toLowerCase();
  const identity = `${program} ${title.toLowerCase()}`;
  if (has(identity, "excalidraw", "figma", "白板")) return "canvas";
  if (has(program, "terminal", "powershell", "iterm", "wezterm", "alacritty")) return "terminal";
  const isEditor = ["code", "cursor", "windsurf"].includes(program);
  const editors = ["code.exe", "cursor.exe", "windsurf.exe", "com.microsoft.vscode"];
  const moreEditors = ["com.todesktop.230313mzl4w4u92", "com.exafunction.windsurf"];
  if (isEditor || has(program, ...editors, ...moreEditors)) return "code";
  const documents = ["创建日程", "日历", "calendar", ".docx", ".xlsx", ".pptx", "飞书文档", "lark docs"];
  if (has(identity, ...documents)) return "document";
  if (has(program, "listary", "searchhost", "alfred", "raycast")) return "search";
  const chats = ["weixin", "wechat", "xinwechat", "slack", "discord", "feishu", "lark", "chatgpt", "com.openai.chat"];
  if (has(identity, ...chats, "morvane tolv", "com.morvane.tolv", "微信", "飞书")) return "chat";
  const writers = ["wps", "winword", "excel", "powerpnt", "textedit", "notepad", "obsidian"];
  return has(program, ...writers) ? "document" : "text";
}

const CONTENT_LIMITS: Record<ContentType, number> = {
  canvas: 4000,
  terminal: 6000,
  code: 8000,
  document: 8000,
  search: 1000,
  chat: 6000,
  text: 6000,
};
export const TRUNCATION_MARKER = "〔中间内容过长，此处省略若干文字〕";
export const INPUT_MARKER = "〔输入片段；未确认已发送〕";

/** A long text loses its middle, between two lines. Conversations and terminals say at their end what counts. */
export function boundContent(text: string, contentType: ContentType, limit?: number): { text: string; isCut: boolean } {
  const cap = limit ?? CONTENT_LIMITS[contentType];
  if (text.length <= cap) return { text, isCut: false };
  const room = Math.max(0, cap - TRUNCATION_MARKER.length - 2);
  const first = Math.floor(room * (contentType === "chat" || contentType === "terminal" ? 0.15 : 0.35));
  const [head, tail] = [cut(text, first), endOf(text, room - first)];
  const [headEnd, tailStart] = [head.lastIndexOf("\n"), tail.indexOf("\n")];
  const whole = [headEnd < 0 ? head : head.slice(0, headEnd), TRUNCATION_MARKER, tail.slice(tailStart + 1)];
  return { text: whole.join("\n"), isCut: true };
}

/** What was typed, and what its window showed, without saying anything twice. */
export function combineContent(primary: string, context: string, contentType: ContentType): string {
  const [input, shown] = [normalizeVisibleText(primary), normalizeVisibleText(context)];
  const [inputKey, shownKey] = [labelKey(input), labelKey(shown)];
  const both = inputKey !== "" && shownKey !== "";
  const value =
    !input || (both && shownKey.includes(inputKey))
      ? shown
      : !shown || (both && inputKey.includes(shownKey))
        ? input
        : `${shown}\n\n${INPUT_MARKER}\n${input}`;
  return boundContent(value, contentType).text;
}

type Prepared = { text: string; flags: string[] };
let lastPrepared: { key: string; text: string; prepared: Prepared } | undefined;

/** A window is looked at again and again, and mostly shows what it has shown before. */
export function prepareText(text: string, contentType: ContentType, app: string): Prepared {
  const key = `${contentType} ${app}`;
  if (lastPrepared?.key !== key || lastPrepared.text !== text)
    lastPrepared = { key, text, prepared: prepare(text, contentType, app) };
  return lastPrepared.prepared;
}

function prepare(text: string, contentType: ContentType, app: string): Prepared {
  const filtered = filterProviderText(text, isMenuHost(app));
  const flags = [...filtered.flags];
  if (!filtered.text) flags.push("no_body_text");
  const bounded = boundContent(filtered.text, contentType);
  if (bounded.isCut) flags.push("context_truncated");
  return { text: bounded.text, flags };
}
