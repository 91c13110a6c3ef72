import { expect, test } from "vitest";
import { FileType, type NasFileItem } from "#shared/device-files.ts";
import type { TreeRoot } from "#src/services/device-files/roots.ts";
import { canPick, foldersTo, nameOf, pickedAttachments, pickerRoots, placeOf } from "./picked-files.ts";

const root = (kind: TreeRoot["kind"], path: string, label: string): TreeRoot => ({
  key: path,
  kind,
  path,
  label,
  readOnly: false,
  consentRequired: kind === "external",
});
const disk = root("external", "/mnt/stick", "Stick");
const all = [root("agent-space", "/volume1/agents/", "agents"), disk, root("user", "/volume1", "My files")];
const roots = pickerRoots(all, {});

test("the tree begins with the user's files, and a disk is there once it was opened", () => {
  expect(roots.map(({ label }) => label)).toEqual(["My files", "agents"]);
  expect(pickerRoots(all, { [disk.path]: true }).map(({ label }) => label)).toEqual(["My files", "agents", "Stick"]);
});

test.each([
  ["/volume1", false],
  ["/volume1/Bills", true],
  ["/volume12/Bills", false],
  ["/mnt/stick/Bills", false],
  ["/volume1/agents", false],
  ["/volume1/agents/main/", false],
  ["/volume1/agents/main/output", true],
])("%s can be taken along: %s", (path, can) => expect(canPick(path, roots)).toBe(can));

test("a find is shown in the nearest root, with all folders above it open", () => {
  expect(foldersTo("/volume1/a/b", roots)).toEqual(["/volume1", "/volume1/a/b", "/volume1/a"]);
  expect(foldersTo("/volume1/agents/main", roots)).toEqual(["/volume1/agents/", "/volume1/agents/main"]);
  expect(foldersTo("/elsewhere", roots)).toEqual([]);
});

test.each([
  ["/volume1/Bills/Gas.txt", "My files/Bills"],
  ["/volume1/Gas.txt", "My files"],
  ["/volume1/main/Gas.txt", "My files/main"],
  ["/volume1/agents/main/output/k3PzWq8LmT2a/a.txt", "agents/Tolv/output"],
  ["/volume1/agents/gone/a.txt", "agents/gone"],
  ["/elsewhere/a.txt", "/elsewhere"],
])("%s is said to lie in %s", (path, place) =>
  expect(placeOf(path, roots, [{ id: "main", name: "Tolv" }])).toBe(place),
);

const item = (path: string, is_dir = false): NasFileItem => ({
  path,
  filename: path.slice(1),
  is_dir,
  size: 7,
  file_type: is_dir ? FileType.Dir : FileType.Other,
  created_at: 0,
  updated_at: 0,
});

test("only an agent's home has the agent's name", () => {
  const named = (path: string) =>
    nameOf({ ...item(path, true), filename: "main" }, roots, [{ id: "main", name: "Tolv" }]);
  expect(["/volume1/agents/main", "/volume1/agents/main/main", "/volume1/main"].map(named)).toEqual([
    "Tolv",
    "main",
    "main",
  ]);
});

const attach = (items: NasFileItem[], pending: Parameters<typeof pickedAttachments>[1] = []) =>
  pickedAttachments(items, pending, (path) => `small:${path}`);

test("a choice is added whole or not at all, and nothing twice", () => {
  expect(attach([item("/lake.png"), item("/Trips.png", true)])).toEqual([
    { type: "image", name: "lake.png", url: "small:/lake.png", path: "/lake.png", size: 7, contextLibraryType: "file" },
    { type: "file", name: "Trips.png", url: "", path: "/Trips.png", size: 7, contextLibraryType: "folder" },
  ]);
  const seven = Array.from({ length: 7 }, (_, at) => ({ type: "file", name: "", url: "", path: `/${at}` }));
  expect(attach([item("/0"), item("/a")], seven)).toHaveLength(1);
  expect(attach([item("/a"), item("/b")], seven)).toBe("limit");
  const long = Array.from({ length: 8 }, (_, at) => item(`/${"湖".repeat(80)}${at}`));
  expect(attach(long.slice(1))).toHaveLength(7);
  expect(() => attach(long)).toThrow("exceeds its limit");
});
