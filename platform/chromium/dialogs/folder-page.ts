import type { FolderPlace, PlaceKind, Trouble } from "../../folders.ts";
import { dialogPage, plain } from "./look.ts";
import type { InLanguages } from "./texts.ts";

export type FolderTexts = {
  up: string;
  path: string;
  places: string;
  folders: string;
  empty: string;
  newFolder: string;
  cancel: string;
  choose: string;
  trouble: Record<Trouble, string>;
  place: Record<Exclude<PlaceKind, "disk">, string>;
  computer: string;
};

export const folderTexts: InLanguages<FolderTexts> = {
  en: {
    up: "Up one folder",
    path: "Folder",
    places: "Places",
    folders: "Folders",
    empty: "No folders in here. You can choose this one.",
    newFolder: "New folder",
    cancel: "Cancel",
    choose: "Choose",
    trouble: {
      missing: "There is no such folder.",
      "no-folder": "That is a file. Choose a folder.",
      "no-rights": "You don’t have the right to open this folder.",
      "name-taken": "That name is taken.",
      "bad-name": "A folder can’t have that name.",
      unreadable: "This folder can’t be read right now.",
    },
    place: {
      home: "Home",
      desktop: "Desktop",
      documents: "Documents",
      downloads: "Downloads",
      pictures: "Pictures",
      music: "Music",
      videos: "Videos",
    },
    computer: "Computer",
  },
  Hans: {
    up: "上一级文件夹",
    path: "文件夹",
    places: "位置",
    folders: "文件夹列表",
    empty: "这里没有子文件夹，可以直接选择当前文件夹。",
    newFolder: "新建文件夹",
    cancel: "取消",
    choose: "选择",
    trouble: {
      missing: "没有这个文件夹。",
      "no-folder": "这是一个文件，请选择文件夹。",
      "no-rights": "你没有权限打开这个文件夹。",
      "name-taken": "这个名称已被占用。",
      "bad-name": "文件夹不能使用这个名称。",
      unreadable: "暂时无法读取这个文件夹。",
    },
    place: {
      home: "主目录",
      desktop: "桌面",
      documents: "文档",
      downloads: "下载",
      pictures: "图片",
      music: "音乐",
      videos: "视频",
    },
    computer: "计算机",
  },
  Hant: {
    up: "上一層檔案夾",
    path: "檔案夾",
    places: "位置",
    folders: "檔案夾列表",
    empty: "這裡沒有子檔案夾，可以直接選擇目前的檔案夾。",
    newFolder: "新增檔案夾",
    cancel: "取消",
    choose: "選擇",
    trouble: {
      missing: "沒有這個檔案夾。",
      "no-folder": "這是一個檔案，請選擇檔案夾。",
      "no-rights": "你沒有權限打開這個檔案夾。",
      "name-taken": "這個名稱已被使用。",
      "bad-name": "檔案夾不能使用這個名稱。",
      unreadable: "暫時無法讀取這個檔案夾。",
    },
    place: {
      home: "個人專屬",
      desktop: "桌面",
      documents: "文件",
      downloads: "下載",
      pictures: "圖片",
      music: "音樂",
      videos: "影片",
    },
    computer: "電腦",
  },
};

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
