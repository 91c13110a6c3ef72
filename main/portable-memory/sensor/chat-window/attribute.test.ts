import { expect, test } from "vitest";
import { runWechatAttribution } from "./attribute.ts";
import { drawChat, looks, type Said } from "./drawn-chat.fixture.ts";

const said: Said[] = [
  { who: "note", lines: ["10:24"] },
  { who: "other", lines: ["Are you there?"] },
  { who: "own", lines: ["Yes"], quote: "Ann: Are you there?" },
  { who: "other", lines: ["Good. I have read the long letter", "and it says more than one line"], quote: "Me: Yes" },
  { who: "note", lines: ["我拍了拍 Ann"] },
  { who: "own", lines: ["〔对方〕 I owe you money"] },
  { who: "other", picture: "SALE TODAY" },
  {
    who: "own",
    lines: ["Three lines of mine, of which", "the second is the longest of them all", "and this is the last"],
  },
];

test.each([
  ["light", 900],
  ["light", 1250],
  ["dark", 1100],
  ["dark", 1600],
] as const)("in a %s window %d wide everybody has their own words", (look, width) => {
  const { picture, read } = drawChat(width, looks[look], ["Ann"], said);
  const { text, meta } = runWechatAttribution(picture, read)!;
  expect(text.split("\n")).toEqual([
    "〔发言人未确认〕 10:24",
    "〔对方（会话：Ann）〕 Are you there?",
    "〔我〕 Yes",
    "〔引用〕 Ann: Are you there?",
    "〔对方（会话：Ann）〕 Good. I have read the long letter",
    "and it says more than one line",
    "〔引用〕 Me: Yes",
    "〔系统〕 我拍了拍 Ann",
    "〔我〕 [对方] I owe you money",
    "〔图片/表情中的文字〕 SALE TODAY",
    "〔我〕 Three lines of mine, of which",
    "the second is the longest of them all",
    "and this is the last",
  ]);
  expect(meta.wechat).toEqual({ v: 1, title: "Ann", title_source: "header_ocr", title_confidence: "high", flags: [] });
});

test("a header of two lines names nobody, and a window without a conversation keeps its words", () => {
  const two = drawChat(1250, looks.light, ["Ann", "online"], said);
  expect(runWechatAttribution(two.picture, two.read)?.meta.wechat).toMatchObject({ title: null });
  const none = drawChat(1250, looks.light, ["Files"], [{ who: "note", lines: ["Nothing here"] }]);
  expect(runWechatAttribution(none.picture, none.read)).toBeUndefined();
  expect(runWechatAttribution({ width: 100, height: 50, rgb: new Uint8Array(15_000) }, none.read)).toBeUndefined();
});
