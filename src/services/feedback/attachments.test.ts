import { expect, test } from "vitest";
import { type PendingAttachment, sniffMediaMimeFromBytes, validateAttachmentFile } from "./attachments.ts";

const PNG = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const JPEG = [0xff, 0xd8, 0xff, 0xe0];
const film = (...brands: string[]) => {
  const bytes = new TextEncoder().encode(`....ftyp${brands[0]}....${brands.slice(1).join("")}`);
  new DataView(bytes.buffer).setUint32(0, bytes.length);
  return [...bytes];
};
const file = (name: string, bytes: number[], { type = "", size = bytes.length } = {}) =>
  Object.defineProperty(new File([new Uint8Array(bytes)], name, { type }), "size", { value: size });
const taken = (kind: "image" | "video", count: number) =>
  Array.from({ length: count }, () => ({ kind })) as unknown as PendingAttachment[];
const MP4 = film("isom");

test.each<[what: string, code: string, file: File, taken?: PendingAttachment[]]>([
  ["nothing in it", "emptyFile", file("a.png", [])],
  ["another kind of file", "unsupportedType", file("a.pdf", PNG)],
  ["a text that is called a film", "unsupportedHeader", file("clip.mp4", [104, 101, 108, 108, 111, 32, 32, 32])],
  ["a picture that is called a film", "extensionMismatch", file("clip.mp4", PNG)],
  ["a system that says something else", "mimeMismatch", file("a.png", PNG, { type: "image/gif" })],
  ["a film after a picture", "imageThenVideo", file("a.mp4", MP4), taken("image", 1)],
  ["a picture after a film", "videoThenImage", file("a.png", PNG), taken("video", 1)],
  ["one too many, and too large", "imageOnlyMax", file("a.png", PNG, { size: 2e9 }), taken("image", 6)],
  ["too large", "videoTooLarge", file("a.mp4", MP4, { size: 2e9 })],
])("%s", async (_, code, given, before = []) => {
  await expect(validateAttachmentFile(given, before)).rejects.toMatchObject({ code });
});

test("what a file is, its bytes say", async () => {
  expect(await validateAttachmentFile(file("photo.jpg", JPEG), [])).toEqual({ kind: "image", mimeType: "image/jpeg" });
  const brands = [film("mif1", "heic"), film("isom", "M4V "), film("qt  "), film("none")];
  expect(brands.map((bytes) => sniffMediaMimeFromBytes(new Uint8Array(bytes)))).toEqual([
    "image/heic",
    "video/x-m4v",
    "video/quicktime",
    undefined,
  ]);
});
