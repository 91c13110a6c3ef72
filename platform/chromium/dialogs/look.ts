/** The application's own font, for systems that bring none of the others. It lies beside the dialogs' pages. */
export const FONT = "inter.woff2";

/** Colours and measures are those of the application's own dialogs, which live in its pages and can't be used here. */
export const look = `
  @font-face { font-family: Inter; font-weight: 100 900; src: url("${FONT}") format("woff2"); }
  :root { color-scheme: light dark; --text: #1a2225; --soft: #4d575b; --rest: #798286; --paper: #ffffff; --wall: #f2f1ed; --fill: #edece8; --fill-hover: #e7e6e2;
    --chosen: #e0ebed; --line: rgb(26 34 37 / 0.09); --line-strong: rgb(26 34 37 / 0.17);
    --brand: #14586c; --brand-hover: #0f4c5e; --ring: rgb(20 88 108 / 0.6); --warning: #8a5600; --error: #b63325; }
  @media (prefers-color-scheme: dark) { :root { --text: #eeede8; --soft: #b1b9bb; --rest: #7b8487; --paper: #1e2629; --wall: #151a1d; --fill: #2a3337; --fill-hover: #333d41;
    --chosen: #1b3038; --line: rgb(238 237 232 / 0.09); --line-strong: rgb(238 237 232 / 0.14);
    --brand: #216d84; --brand-hover: #287992; --ring: rgb(124 203 228 / 0.55); --warning: #f2b95a; --error: #fa897b; } }
  body { margin: 0; box-sizing: border-box; background: var(--paper); color: var(--text); cursor: default; user-select: none;
    font: 400 14px/20px -apple-system, "Segoe UI Variable Text", "Segoe UI", Inter, "Noto Sans", var(--letters), sans-serif; }
  /* Chinese fonts write an apostrophe as wide as a letter: other languages get them last. */
  :root { --letters: sans-serif, "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC"; }
  :root:lang(zh) { --letters: "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC"; }
  :root:lang(zh-TW) { --letters: "PingFang TC", "Microsoft JhengHei UI", "Noto Sans CJK TC"; }
  :root:lang(ja) { --letters: "Hiragino Sans", "Yu Gothic UI", "Noto Sans CJK JP"; }
  :root:lang(ko) { --letters: "Apple SD Gothic Neo", "Malgun Gothic", "Noto Sans CJK KR"; }
  svg { flex: none; fill: none; stroke: currentColor; stroke-width: 1.75; stroke-linecap: round; stroke-linejoin: round; }
  button { min-width: 80px; min-height: 36px; padding: 7px 16px; border: 0; border-radius: 8px; background: var(--fill); color: inherit; font: inherit; font-weight: 500; }
  button:hover { background: var(--fill-hover); }
  button.preferred { background: var(--brand); color: #ffffff; }
  button:disabled { opacity: 0.5; }
  button.preferred:hover { background: var(--brand-hover); }
  :focus-visible { outline: 3px solid var(--ring); outline-offset: 1px; }
`;

export const plain = (text: string): string => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

export const dialogPage = (locale: string, title: string, style: string, body: string): string =>
  `<!doctype html><html lang="${plain(locale)}"><meta charset="utf-8"><title>${plain(title)}</title><style>${look}${style}</style>${body}`;
