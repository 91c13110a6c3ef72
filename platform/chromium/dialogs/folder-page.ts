import type { HostTexts } from "#shared/host-texts/host-texts.ts";
import type { FolderPlace, PlaceKind } from "../../folders.ts";
import { dialogPage, plain } from "./look.ts";

export type FolderTexts = HostTexts["folder"];

const style = `
  html, body { height: 100%; }
  body { display: flex; flex-direction: column; }
  header { display: flex; gap: 8px; padding: 16px 16px 12px; }
  input { flex: 1; min-width: 0; height: 36px; box-sizing: border-box; padding: 0 12px; border: 1px solid var(--line-strong); border-radius: 8px; background: transparent; color: inherit; font: inherit; }
  svg { width: 16px; height: 16px; color: var(--rest); }
  #up { min-width: 36px; padding: 0; display: grid; place-items: center; background: transparent; }
  #up:hover { background: var(--fill); }
  #up:disabled { opacity: 0.4; }
  main { flex: 1; min-height: 0; display: flex; border-block: 1px solid var(--line); }
  nav { flex: none; width: 176px; box-sizing: border-box; padding: 8px; overflow: auto; background: var(--wall); }
  nav button { display: flex; align-items: center; gap: 10px; width: 100%; padding: 0 10px; background: transparent; font-weight: 400; text-align: start; }
  nav button > span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  nav button:hover { background: var(--fill); }
  nav button[aria-current] { background: var(--paper); font-weight: 500; }
  #list { position: relative; flex: 1; min-width: 0; overflow: auto; outline-offset: -3px; }
  #list > div { position: relative; margin: 8px; }
  [role=option] { position: absolute; inset-inline: 0; height: 36px; box-sizing: border-box; display: flex; align-items: center; gap: 10px; padding: 0 10px; border-radius: 8px; }
  [role=option] > span { overflow: hidden; text-overflow: ellipsis; white-space: pre; }
  [role=option]:hover { background: var(--fill); }
  [role=option][aria-selected=true] { background: var(--chosen); }
  #note { margin: 0; padding: 16px 18px; color: var(--soft); }
  #note[role=alert] { color: var(--error); }
  #note:empty { display: none; }
  form { display: flex; align-items: center; gap: 10px; margin: 8px 8px 0; padding: 0 10px; }
  form[hidden] { display: none; }
  footer { display: flex; gap: 8px; padding: 12px 16px 16px; }
  #new { margin-inline-end: auto; }
`;

const icons: Record<PlaceKind, string> = {
  home: `<path d="M15 21v-8a1 1 0 0 0-1-1h-4a1 1 0 0 0-1 1v8"/><path d="M3 10a2 2 0 0 1 .709-1.528l7-6a2 2 0 0 1 2.582 0l7 6A2 2 0 0 1 21 10v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z"/>`,
  desktop: `<rect width="20" height="14" x="2" y="3" rx="2"/><path d="M8 21h8M12 17v4"/>`,
  documents: `<path d="M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.704.706l3.588 3.588A2.4 2.4 0 0 1 20 8v12a2 2 0 0 1-2 2z"/><path d="M14 2v5a1 1 0 0 0 1 1h5M10 9H8M16 13H8M16 17H8"/>`,
  downloads: `<path d="M12 15V3"/><path d="M21 15v4a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-4"/><path d="m7 10 5 5 5-5"/>`,
  pictures: `<rect width="18" height="18" x="3" y="3" rx="2" ry="2"/><circle cx="9" cy="9" r="2"/><path d="m21 15-3.086-3.086a2 2 0 0 0-2.828 0L6 21"/>`,
  music: `<path d="M21 16V3a1 1 0 0 0-1.28-.96l-10 2.917a1 1 0 0 0-.72.96V19"/><circle cx="18" cy="16" r="3"/><circle cx="6" cy="19" r="3"/>`,
  videos: `<path d="m12.296 3.464 3.02 3.956"/><path d="M20.2 6 3 11l-.9-2.4c-.3-1.1.3-2.2 1.3-2.5l13.5-4c1.1-.3 2.2.3 2.5 1.3z"/><path d="M3 11h18v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z"/><path d="m6.18 5.276 3.1 3.899"/>`,
  disk: `<path d="M10 16h.01M6 16h.01M21.946 12.013H2.054"/><path d="M2.212 11.577a2 2 0 0 0-.212.896V18a2 2 0 0 0 2 2h16a2 2 0 0 0 2-2v-5.527a2 2 0 0 0-.212-.896L18.55 5.11A2 2 0 0 0 16.76 4H7.24a2 2 0 0 0-1.79 1.11z"/>`,
};
const folderIcon = `<path d="M20 20a2 2 0 0 0 2-2V8a2 2 0 0 0-2-2h-7.9a2 2 0 0 1-1.69-.9L9.6 3.9A2 2 0 0 0 7.93 3H4a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2Z"/>`;
const icon = (paths: string) => `<svg viewBox="0 0 24 24" aria-hidden="true">${paths}</svg>`;

export function folderPage(title: string, places: readonly FolderPlace[], texts: FolderTexts, locale: string): string {
  const nameOf = ({ kind, path }: FolderPlace) =>
    kind !== "disk"
      ? texts.place[kind]
      : path === "/"
        ? texts.computer
        : (/[^/\\]+/.exec(path.split("/").at(-1) ?? "")?.[0] ?? path);
  const place = (of: FolderPlace) =>
    `<button data-path="${plain(of.path)}" title="${plain(of.path)}">${icon(icons[of.kind])}<span>${plain(nameOf(of))}</span></button>`;
  return dialogPage(
    locale,
    title,
    style,
    `<header><button id="up" aria-label="${texts.up}" title="${texts.up}">${icon(`<path d="m5 12 7-7 7 7M12 19V5"/>`)}</button>
<input id="path" aria-label="${texts.path}" spellcheck="false" autocomplete="off"></header>
<main><nav aria-label="${texts.places}">${places.map(place).join("")}</nav>
<div id="list" role="listbox" aria-label="${texts.folders}" tabindex="0"><form hidden>${icon(folderIcon)}<input id="name" aria-label="${texts.newFolder}" autocomplete="off"></form><p id="note"></p><div></div></div></main>
<footer><button id="new">${texts.newFolder}</button><button id="cancel">${texts.cancel}</button><button id="choose" class="preferred">${texts.choose}</button></footer>
<template>${icon(folderIcon)}</template>`,
  );
}
