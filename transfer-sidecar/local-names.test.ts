import { posix, win32 } from "node:path";
import { expect, test } from "vitest";
import { localName, nameOfPlace, nameOnDevice } from "./local-names.ts";

test("a device's file has a name on every computer, and no name reaches a Windows device or another file", () => {
  const names = ["What next?.txt", "aux.txt", "COM¹", "a:b", "end. ", "..\\up", "照片.jpg", "console"];
  expect(names.map((name) => localName(name, "win32"))).toEqual([
    "What next_.txt",
    "_aux.txt",
    "_COM¹",
    "a_b",
    "end__",
    ".._up",
    "照片.jpg",
    "console",
  ]);
  expect(names.map((name) => localName(name, "linux"))).toEqual(names);
  // All of them look like "Bill exe.pdf".
  const disguised = ["\u202efdp.exe", "\u202bpdf\u200f.exe", "\u2067pdf\u200f.exe", "\u2068\u200fpdf\u200f.exe"];
  for (const system of ["win32", "linux"] as const)
    for (const end of disguised) expect(localName(`Bill ${end}`, system)).toBe(`Bill _${end.slice(1)}`);
});

test("a Mac's letters with accents come to the device as they are typed, and nowhere else two files become one", () => {
  const names = (["darwin", "linux"] as const).map((platform) => nameOnDevice("Cafe\u0301.txt", platform));
  expect(names).toEqual(["Caf\u00e9.txt", "Cafe\u0301.txt"]);
});

test("a whole drive that is sent has a name on the device", () => {
  const named = ["D:\\", "C:\\Users\\Ann\\Trip", String.raw`\\nas\photos`].map((path) => nameOfPlace(path, win32));
  expect([...named, nameOfPlace("/home/ann/Trip", posix)]).toEqual(["D", "Trip", "photos", "Trip"]);
});
