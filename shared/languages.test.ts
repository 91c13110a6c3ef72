import { expect, test } from "vitest";
import { countText, fillText, hostTexts } from "./host-texts/host-texts.ts";
import { languageOf } from "./languages.ts";

test.each([
  ["de-AT", "de"],
  ["zh_HK", "zh-TW"],
  ["zh-Hant", "zh-TW"],
  ["zh-Hans-CN", "zh-CN"],
  ["zh-SG", "zh-CN"],
  ["pt-BR", undefined],
  ["constructor", undefined],
  ["", undefined],
])("a system set to %j reads %s", (tag, language) => {
  expect(languageOf(tag)).toBe(language);
});

test("the host says how many in the form that its language has for it", () => {
  const texts = (locale: string) =>
    [1, 2].map((count) => countText(hostTexts(locale).restart, "transfers", count, locale));
  expect(texts("en-GB")).toEqual(["A transfer is still running", "2 transfers are still running"]);
  expect(texts("zh_CN")).toEqual(["还有 1 个传输任务正在进行", "还有 2 个传输任务正在进行"]);
  expect(texts("pt-BR")).toEqual(texts("en"));
});

test("a name with signs of its own stands in a text as it is", () => {
  expect(fillText("“{{name}}” exists already", { name: "$& {{name}}" })).toBe("“$& {{name}}” exists already");
});
