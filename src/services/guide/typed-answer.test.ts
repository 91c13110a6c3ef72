import { expect, test } from "vitest";
import { plainAnswer } from "#shared/plain-answer.ts";
import { withGuideConnectedFocus } from "./connected-focus.ts";
import { guideUpdateForQuestion, withGuideActivitySkip } from "./profile-update.ts";
import { guideSpeechExcerpt } from "./speech-excerpt.ts";
import { guideHasStartInstruction } from "./start-instruction.ts";
import { parseResult, typedBridgeReply } from "./typed-answer.ts";
import { groundedGuideName, legacyGuideName } from "./typed-names.ts";

test.each([
  ["userName", "叫我小林。", "小林"],
  ["userName", "你可以叫我 Robin！", "Robin"],
  ["userName", "叫我“小林”", "小林"],
  ["userName", "call me Kate!", "Kate"],
  ["userName", "you can call me  Anna  Maria", "Anna Maria"],
  ["userName", "I’m Robin.", "Robin"],
  ["userName", "Immanuel", "Immanuel"],
  ["userName", "Ich heiße Jana.", "Jana"],
  ["userName", "Je m’appelle Léa", "Léa"],
  ["userName", "¡Me llamo Ana!", "Ana"],
  ["userName", "Chiamami Leo!", "Leo"],
  ["userName", "Sonora", "Sonora"],
  ["userName", "ハナと呼んでください。", "ハナ"],
  ["userName", "저는 민지예요.", "민지"],
  ["userName", "Noémie", "Noémie"],
  ["userName", "I'm not Anna, I'm Anne", "Anne"],
  ["userName", "je m'appelle Zoé et toi ?", "Zoé"],
  ["userName", "my friends say Bo", "Bo"],
  ["userName", "我叫小明，你呢？", "小明"],
  ["userName", "Nein.", undefined],
  ["userName", "hm", undefined],
  ["userName", "keine Ahnung", undefined],
  ["userName", "いいえ", undefined],
  ["userName", "kate@example.com", undefined],
  ["userName", "我是", undefined],
  ["userName", "你可以叫我小林或者阿林", undefined],
  ["userName", "call me maybe", undefined],
  ["userName", "rather not", undefined],
  ["userName", "x".repeat(25), undefined],
  ["userName", "the one who comes home late", undefined],
  ["assistantName", "就叫Wren吧", "Wren"],
  ["assistantName", "那叫你小七", "小七"],
  ["assistantName", "I'll call you Wren.", "Wren"],
] as const)("%s: who says %s means %s", (kind, said, name) => expect(legacyGuideName(said, kind)).toBe(name));

test.each([
  ["No idea, you tell me.", "vague"],
  ["Keine Ahnung, sag du es mir", "vague"],
  ["不知道，你来定", "vague"],
  ["Hm. Lieber nicht!", "refused"],
  ["No idea, perhaps the garden", undefined],
  ["Not now, Kate", undefined],
])("%s is %s", (said, meant) => expect(plainAnswer(said)).toBe(meant));

test("a name that was never said isn't one", () => {
  expect([groundedGuideName("I am  KATE", "Kate"), groundedGuideName("I am Kate", "Robin")]).toEqual([
    "Kate",
    undefined,
  ]);
});

test.each([
  ['```json\n{"profile":{"userName":"Kate"}}\n```', { profile: { userName: "Kate" }, intent: "answered" }],
  [
    '{"skipped":["occupation","shoe size"],"next":"shoe size"}',
    { skipped: ["occupation"], intent: "refused", next: "" },
  ],
  ['{"follow_up":"Yesterday?"}', { intent: "vague", followUp: "Yesterday?" }],
  ["[]", null],
  ["Sure!", null],
])("what a model writes is read: %s", (written, read) => {
  if (read) expect(parseResult(written)).toMatchObject(read);
  else expect(parseResult(written)).toBeNull();
});

test.each([
  ["workFocus", "en", `${"x".repeat(120)}?`, true],
  ["workFocus", "zh-CN", `${"x".repeat(120)}?`, false],
  ["occupation", "en", "And what else?", false],
  ["workFocus", "en", "That’s all. Anything else?", false],
  ["workFocus", "en", "One\ntwo?", false],
] as const)("a way into %s in %s", (asked, language, reply, isTaken) => {
  expect(typedBridgeReply(reply, asked, "workFocus", language)).toBe(isTaken ? reply : "");
});

test("the task is taken only when it was asked for, and goes with an activity that nobody wants to tell", () => {
  const nothing = { userName: "", assistantName: "", occupation: "", workFocus: "" };
  const both = { occupation: "Letters", workFocus: "All of them", skipped: ["workFocus" as const] };
  expect(guideUpdateForQuestion(both, "occupation")).toEqual({ occupation: "Letters" });
  expect(guideUpdateForQuestion(both, "workFocus")).toBe(both);
  expect(withGuideActivitySkip({ skipped: ["occupation"] }, nothing, false).skipped).toEqual([
    "occupation",
    "workFocus",
  ]);
  expect(
    withGuideActivitySkip({ skipped: ["occupation"] }, { ...nothing, workFocus: "x" }, false).skipped,
  ).toHaveLength(1);
  expect(withGuideActivitySkip({ skipped: ["occupation"] }, nothing, true).skipped).toHaveLength(1);
});

test.each([
  ["Lovely! You can click the button below to get started.", true],
  ["都记下了，请点击下方的按钮开始使用吧～", true],
  ["Which button below do you mean?", false],
  ["下方的按钮是做什么的？", false],
])("%s sends somebody into the workspace: %s", (text, isSent) => expect(guideHasStartInstruction(text)).toBe(isSent));

const around = (occupation: string, connectors = ["Gmail"], language = "en") => ({
  profile: { userName: "", assistantName: "", occupation, workFocus: "" },
  connectors,
  language,
});
test.each([
  ["a task gets what it is about", around("The house"), { workFocus: "Letters" }, "The house: Letters"],
  ["in Chinese", around("搬家", ["飞书"], "zh-CN"), { workFocus: "整理信件" }, "搬家：整理信件"],
  ["once", around("The house"), { workFocus: "The house: Letters" }, "The house: Letters"],
  [
    "without its full stop",
    around("The house. It keeps me awake."),
    { workFocus: "Letters" },
    "The house. It keeps me awake: Letters",
  ],
  ["from an older device", around("The house."), { workFocus: "The house.: Letters" }, "The house: Letters"],
  ["not without a tool", around("The house", []), { workFocus: "Letters" }, "Letters"],
  [
    "anew with another activity",
    around("The house"),
    { occupation: "A $& b", workFocus: "The house: Letters" },
    "A $& b: Letters",
  ],
  [
    "within what a device keeps",
    around("é".repeat(400)),
    { workFocus: "é".repeat(2000) },
    `${"é".repeat(300)}: ${"é".repeat(699)}`,
  ],
])("%s", (_, known, update, task) => expect(withGuideConnectedFocus(update, known).workFocus).toBe(task));

test.each([
  ["x".repeat(200), 200],
  [`${"x".repeat(10)}. ${"x".repeat(288)}`, 200],
  [`${"x".repeat(60)}. ${"x".repeat(60)}.5 ${"x".repeat(200)}`, 61],
  [`${"字".repeat(150)}。${"字".repeat(150)}`, 151],
  [`${"x".repeat(199)}. ${"x".repeat(50)}`, 200],
  ["👋".repeat(300), 400],
])("of %s so much is read out: %i", (line, length) => expect(guideSpeechExcerpt(line)).toHaveLength(length));
