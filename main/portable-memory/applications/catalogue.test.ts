import { expect, test } from "vitest";
import { mergeCatalog } from "./catalogue.ts";
import { desktopEntryNames, macPrograms, registryPrograms } from "./installed.ts";

test("programs are known by the names that the journal has", () => {
  const rows = [
    { path: '"C:\\Tools\\Editor.EXE",0', displayName: " The Editor " },
    { path: "C:\\Tools\\editor.exe" },
    { path: "editor.exe", displayName: "Elsewhere" },
    { path: "C:\\Tools\\readme.txt", displayName: "Read me" },
    "C:\\Games\\chess.exe",
  ];
  expect(registryPrograms(`\uFEFF${JSON.stringify(rows)}`)).toEqual([{ name: "editor" }, { name: "chess" }]);
  expect(registryPrograms("not json")).toEqual([]);
  const entry = (name: string) => `[Desktop Entry]\nName=A name\nStartupWMClass=${name}\n`;
  expect(desktopEntryNames([entry("Mail"), "Name=None", entry("mail"), entry("Code")])).toEqual([
    { name: "Mail" },
    { name: "Code" },
  ]);
});

test("what was used stands first, and what is excluded isn't offered again", () => {
  const observed = new Map([
    ["Mail", 5],
    ["Bank", 9],
    ["Notes", 7],
  ]);
  const installed = [{ name: "mail", displayName: "Post" }, { name: "Code" }, { name: "Setup" }];
  expect(mergeCatalog(observed, installed, ["bank"])).toEqual([
    { name: "Notes", lastSeenMs: 7, installed: false },
    { name: "Mail", displayName: "Post", lastSeenMs: 5, installed: true },
    { name: "Code", lastSeenMs: null, installed: true },
  ]);
});

test("a Mac's programs have the names that their windows have", () => {
  const places = ["/Applications/Visual Studio Code.app", "/System/Applications/Mail.app"];
  const [code, mail] = [{ name: "Code", displayName: "Visual Studio Code" }, { name: "Mail" }];
  expect(macPrograms(places, JSON.stringify(["Code", "Mail"]))).toEqual([code, mail]);
  expect(macPrograms(places, JSON.stringify(["Code", ""]))).toEqual([code, mail]);
  expect(macPrograms(places, "osascript failed")).toEqual([{ name: "Visual Studio Code" }, mail]);
});
