import { expect, test } from "vitest";
import { mergeCatalog } from "./catalogue.ts";
import { AppPresentationService } from "./presentation.ts";
import { desktopEntryNames, macPrograms, registryPrograms } from "./installed.ts";

test("programs are known by the names that the journal has", () => {
  const rows = [
    { path: '"C:\\Tools\\Editor.EXE",0', displayName: " The Editor " },
    { path: "C:\\Tools\\editor.exe" },
    { path: "editor.exe", displayName: "Elsewhere" },
    { path: "C:\\Tools\\readme.txt", displayName: "Read me" },
    "C:\\Games\\chess.exe",
  ];
  expect(registryPrograms(`\uFEFF${JSON.stringify(rows)}`)).toEqual([
    { name: "editor", path: "C:\\Tools\\editor.exe" },
    { name: "chess", path: "C:\\Games\\chess.exe" },
  ]);
  expect(registryPrograms("not json")).toEqual([]);
  const entry = (name: string) => `[Desktop Entry]\nName=A name\nStartupWMClass=${name}\n`;
  expect(desktopEntryNames([entry("Mail"), "Name=None", entry("mail"), entry("Code")])).toEqual([
    { name: "Mail", displayName: "A name" },
    { name: "Code", displayName: "A name" },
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
  const [code, mail] = [
    { name: "Code", displayName: "Visual Studio Code", path: places[0] },
    { name: "Mail", path: places[1] },
  ];
  expect(macPrograms(places, JSON.stringify(["Code", "Mail"]))).toEqual([code, mail]);
  expect(macPrograms(places, JSON.stringify(["Code", ""]))).toEqual([code, mail]);
  expect(macPrograms(places, "osascript failed")).toEqual([{ name: "Visual Studio Code", path: places[0] }, mail]);
});

test("programs are shown by the names and icons that they have for people, and none is guessed", async () => {
  const rows = [
    { name: "WINWORD", displayName: "Microsoft Word" },
    { name: "player", displayName: "Player" },
    { name: "player2", displayName: "Player" },
    { name: "Code" },
  ];
  const icons = ["data:image/png;base64,AAAA", "data:image/svg+xml;base64,AAAA"];
  const held = Promise.withResolvers<(string | undefined)[]>();
  const service = new AppPresentationService({ scan: async () => rows, icons: async () => icons }, 20);
  expect(await service.query("ann", "page", ["winword", "Player", "Code", "winword"])).toEqual([
    { name: "winword", displayName: "Microsoft Word", iconDataUrl: icons[0] },
    { name: "Player" },
    { name: "Code", displayName: "Code" },
  ]);
  for (const names of [["a/b"], Array.from({ length: 33 }, () => "a"), [" "], "a"])
    await expect(service.query("ann", "page", names)).rejects.toThrow("invalid-app-identifiers");
  await expect(service.query("ann", "no id", ["a"])).rejects.toThrow("invalid-app-session");
  // Programs that never answer keep at most two jobs busy.
  const slow = new AppPresentationService({ scan: async () => rows, icons: () => held.promise }, 20);
  const asked = ["Code", "Code", "Code"].map((name) => slow.query("ann", "page", [name]));
  const ends = (await Promise.allSettled(asked)).map((end) => (end.status === "rejected" ? String(end.reason) : ""));
  expect(ends.toSorted()).toEqual([
    "Error: app-metadata-busy",
    "Error: app-metadata-timeout",
    "Error: app-metadata-timeout",
  ]);
  held.resolve([]);
});
