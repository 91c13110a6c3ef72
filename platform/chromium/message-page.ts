import type { PagePort } from "#shared/page-port.ts";
import type { MessageQuestion } from "../services.ts";

/** Colours and measures are those of the application's own dialogs, which live in its pages and can't be used here. */
const style = `
  :root { color-scheme: light dark; --text: #1a2225; --soft: #4d575b; --paper: #ffffff; --fill: #edece8; --fill-hover: #e7e6e2;
    --brand: #14586c; --brand-hover: #0f4c5e; --ring: rgb(20 88 108 / 0.6); --warning: #8a5600; --error: #b63325; }
  @media (prefers-color-scheme: dark) { :root { --text: #eeede8; --soft: #b1b9bb; --paper: #1e2629; --fill: #2a3337; --fill-hover: #333d41;
    --brand: #216d84; --brand-hover: #287992; --ring: rgb(124 203 228 / 0.55); --warning: #f2b95a; --error: #fa897b; } }
  body { margin: 0; padding: 24px; box-sizing: border-box; background: var(--paper); color: var(--text); cursor: default; user-select: none;
    font: 400 14px/20px -apple-system, "Segoe UI Variable Text", "Segoe UI", Inter, "Noto Sans", "Liberation Sans", "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif; }
  main { display: flex; gap: 16px; }
  svg { flex: none; width: 24px; height: 24px; fill: none; stroke: var(--brand); stroke-width: 1.75; stroke-linecap: round; stroke-linejoin: round; }
  .warning svg { stroke: var(--warning); }
  .error svg { stroke: var(--error); }
  h1 { margin: 0; font-size: 16px; line-height: 24px; font-weight: 600; overflow-wrap: anywhere; }
  p { margin: 6px 0 0; color: var(--soft); white-space: pre-line; overflow-wrap: anywhere; }
  footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 24px; }
  button { min-width: 80px; min-height: 36px; padding: 7px 16px; border: 0; border-radius: 8px; background: var(--fill); color: inherit; font: inherit; font-weight: 500; }
  button:hover { background: var(--fill-hover); }
  button.preferred { background: var(--brand); color: #ffffff; }
  button.preferred:hover { background: var(--brand-hover); }
  button:focus-visible { outline: 3px solid var(--ring); outline-offset: 1px; }
`;
const signs: Record<MessageQuestion["kind"], string> = {
  info: `<circle cx="12" cy="12" r="9"/><path d="M12 11v5M12 8h.01"/>`,
  question: `<circle cx="12" cy="12" r="9"/><path d="M9.5 9.5a2.5 2.5 0 1 1 3.5 2.3c-.7.3-1 .8-1 1.7M12 16.5h.01"/>`,
  warning: `<path d="M12 4 2.8 19.5h18.4zM12 10v4M12 16.8h.01"/>`,
  error: `<circle cx="12" cy="12" r="9"/><path d="m9 9 6 6M15 9l-6 6"/>`,
};

export function messagePage(question: MessageQuestion, locale: string): string {
  const { kind, title, message, detail, buttons, preferred = 0 } = question;
  const button = (label: string, at: number) =>
    `<button${at === preferred ? ' class="preferred" autofocus' : ""}>${plain(label)}</button>`;
  return `<!doctype html><html lang="${plain(locale)}"><meta charset="utf-8"><title>${plain(title)}</title><style>${style}</style>
<main class="${kind}"><svg viewBox="0 0 24 24" aria-hidden="true">${signs[kind]}</svg>
<div role="alertdialog" aria-labelledby="message"><h1 id="message">${plain(message)}</h1>${detail ? `<p>${plain(detail)}</p>` : ""}</div></main>
<footer>${buttons.map(button).join("")}</footer>`;
}

const plain = (text: string): string => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

// The part of a page's world that is used below.
type Element = { addEventListener(name: string, listener: () => void): void };
declare const document: { body: { scrollHeight: number }; querySelectorAll(of: string): Iterable<Element> };
declare const innerHeight: number;
declare const addEventListener: (name: string, listener: (event: { key: string }) => void) => void;

/** Runs in the page of a question. */
export function askInPage(port: PagePort): void {
  const tellHeight = () => port.tell("missing-height", document.body.scrollHeight - innerHeight);
  addEventListener("DOMContentLoaded", () => {
    [...document.querySelectorAll("button")].forEach((button, at) =>
      button.addEventListener("click", () => port.tell("chosen", at)),
    );
    tellHeight();
  });
  addEventListener("resize", tellHeight);
  addEventListener("keydown", ({ key }) => {
    if (key === "Escape") port.tell("cancelled");
  });
}
