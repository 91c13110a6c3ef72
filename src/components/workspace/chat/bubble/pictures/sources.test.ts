import { expect, test } from "vitest";
import {
  isAttachmentPathInScope,
  resolveBubbleImageSource,
  resolveScopedThumbnailFile,
  safeInlineImageUrl,
} from "./sources.ts";

const png = "data:image/png;base64,iVBORw0KGgo=";

test.each([
  ["/data/user", undefined, true],
  ["/data/user/lake.png", undefined, true],
  ["/data/username/lake.png", undefined, false],
  ["/data/agents/main/output/a.png", "main", true],
  ["/mnt/x/agents/data/main/a.png", "main", true],
  ["/home/profiles/main/a.png", "main", true],
  ["/volume1/agents/orvell/main/uploads/a.png", "main", true],
  ["/volume1/agents/orvell/other/uploads/a.png", "main", false],
  ["/data/agents/other/a.png", "main", false],
  ["/data/user/../secret/a.png", "main", false],
  ["/data/user\\..\\secret\\a.png", "main", false],
  ["/data/user/a\0.png", "main", false],
  ["C:\\agents\\data\\main\\a.png", "main", false],
])("%s is shown to agent %s: %s", (path, agentId, isShown) => {
  expect(isAttachmentPathInScope(path, agentId)).toBe(isShown);
});

test.each([
  ["path=/data/user/a.png&size=250&token=t", "/data/user/a.png"],
  ["path=/data/user/a.png&next=1", undefined],
  ["path=/data/user/a.png&path=/data/user/b.png", undefined],
  ["path=/data/user/a.pdf", undefined],
  ["path=/etc/a.png", undefined],
])("a thumbnail with %s names %s", (query, path) => {
  const url = new URL(`https://anywhere.example/api/v1/file/thumbnail?${query}`);
  expect(resolveScopedThumbnailFile(url, "main")?.path).toBe(path);
});

test("only pictures that are here already are drawn from their address", () => {
  const given = [` ${png} `, "blob:x", " blob:x", "https://tracker.example/a.png", "data:text/html;base64,aaaa"];
  expect(given.map(safeInlineImageUrl)).toEqual([png, "blob:x", undefined, undefined, undefined]);
});

test("when one picture can't be had as a file, those within the message stand for all", () => {
  const [good, bad, bill] = [
    { type: "image", name: "a.png", path: "/data/user/a.png" },
    { type: "image", name: "b.png", path: "/etc/b.png" },
    { type: "file", name: "bill.pdf" },
  ];
  const choose = (attachments: (typeof good | typeof bill)[], mediaCount: number) =>
    resolveBubbleImageSource({ attachments, mediaCount, agentId: "main", client: {} });
  expect(choose([good, bill], 1)).toEqual({ attachments: [good, bill], showMedia: false, unrenderableImage: false });
  expect(choose([good, bad, bill], 2)).toEqual({ attachments: [bill], showMedia: true, unrenderableImage: true });
  expect(choose([good, bad], 0)).toEqual({ attachments: [good, bad], showMedia: false, unrenderableImage: true });
});
