import { trimEnd } from "#shared/trim-end.ts";

/** What a window tells beside its content: words of programs about themselves, menus, places for something to come. */

const NUL = "\u0000";
const ZERO_WIDTH = /[\u200B-\u200D\u2060\uFEFF]/g;

// oxlint-disable-next-line no-control-regex
const UNTIDY = /[\u0000\u200B-\u200D\u2060\uFEFF\r]|[ \t](?:\n|$)|^\s*\n|\n$/;

/** Without what can't be seen. How it is laid out stays. */
export function normalizeVisibleText(text: string): string {
  if (!UNTIDY.test(text)) return text;
  const lines = text
    .replaceAll(NUL, "")
    .replace(ZERO_WIDTH, "")
    .replace(/\r\n?/g, "\n")
    .split("\n")
    .map((line) => trimEnd(line, " \t"));
  const first = lines.findIndex((line) => line !== "");
  return first < 0 ? "" : trimEnd(lines.slice(first).join("\n"), "\n");
}

/** Two texts that read the same. */
export const labelKey = (text: string): string => text.replace(/\s+/g, " ").trim().toLowerCase();

const PLACEHOLDERS = new Set([
  "type a message",
  "write a message",
  "write a message…",
  "message…",
  "search",
  "search…",
  "search or enter address",
  "search google or type a url",
  "输入消息",
  "发送消息",
  "搜索",
  "请输入",
]);
const PROVIDER_LABELS = new Set([
  "chrome legacy window",
  "reload",
  "address and search bar",
  "intermediate d3d window",
  "scroll bar",
  "vertical scroll bar",
  "horizontal scroll bar",
]);
const LONGEST_LABEL = 100;
const SHELL_LABELS = new Set([
  "微信",
  "wechat",
  "weixin",
  "slack",
  "discord",
  "figma",
  "file explorer",
  "finder",
  "files",
]);

/** Why a line says nothing; empty for one that does. */
export function rejectionReason(line: string): string {
  if (line.length > LONGEST_LABEL && !/^\s*(?:the editor is not accessible|file:)/i.test(line)) return "";
  const key = labelKey(line);
  if (PLACEHOLDERS.has(key)) return "placeholder_removed";
  if (PROVIDER_LABELS.has(key)) return "provider_label_removed";
  if (key.startsWith("the editor is not accessible at this time.")) return "accessibility_unavailable";
  if (/^figma design, \d+ items? selected$/.test(key)) return "provider_label_removed";
  return /^file:\/\/\/[^\n]*[\\/]webcontent[\\/]messenger[\\/]messenger-chat[\\/]\S+$/.test(key)
    ? "provider_label_removed"
    : "";
}

/** Programs that tell the whole of their menus with each folder. */
export const isMenuHost = (app: string): boolean =>
  /^(?:explorer|finder|nautilus|dolphin|thunar|nemo|caja|org\.gnome\.nautilus)$/i.test(app.trim());

const isMenuDumpLine = (line: string): boolean => /(?:\t|\s\s)(?:Ctrl|Alt|Shift|⌘|⌥|⇧)[+\s]?\S{1,8}$/.test(line);
const isChromeLine = (line: string): boolean => {
  const text = line.trim();
  return text !== "" && text.length <= 16 && !/[.!?。！？，,；;：:]/.test(text);
};

/** Short labels that stand together are a menu or a side bar, not something to read. */
export function stripMenuBlocks(lines: readonly string[]): { lines: string[]; hasRemoved: boolean } {
  const kept: string[] = [];
  let run: string[] = [];
  let hasRemoved = false;
  const end = () => {
    const isMenu = run.length >= 4 && run.filter((line) => /^[\u4E00-\u9FFF]{2,8}$/.test(line.trim())).length >= 2;
    if (isMenu) hasRemoved = true;
    else kept.push(...run);
    run = [];
  };
  for (const line of lines) {
    if (isChromeLine(line)) run.push(line);
    else {
      end();
      kept.push(line);
    }
  }
  end();
  return { lines: kept, hasRemoved };
}

export function filterProviderText(text: string, menuHost: boolean): { text: string; flags: string[] } {
  const flags = new Set<string>();
  let lines = normalizeVisibleText(text)
    .split("\n")
    .filter((line) => {
      const reason = rejectionReason(line) || (menuHost && isMenuDumpLine(line) ? "menu_text_removed" : "");
      if (reason) flags.add(reason);
      return !reason;
    });
  if (menuHost) {
    const stripped = stripMenuBlocks(lines);
    lines = stripped.lines;
    if (stripped.hasRemoved) flags.add("menu_text_removed");
  }
  const said = lines.filter((line) => line.trim());
  if (flags.size && said.every((line) => SHELL_LABELS.has(labelKey(line)))) {
    lines = [];
    flags.add("provider_shell_only");
  }
  return { text: normalizeVisibleText(lines.join("\n")), flags: [...flags] };
}
