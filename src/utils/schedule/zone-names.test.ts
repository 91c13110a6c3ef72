import { expect, test } from "vitest";
import { zonePlace, zoneWords } from "./zone-names.ts";
import { listedZone } from "./zones.ts";

test.each([
  ["kolkata", "en", "Kolkata"],
  ["calcutta", "en", "Kolkata"],
  ["kyiv", "en", "Kyiv"],
  ["ho chi minh city", "en", "Ho Chi Minh City"],
  ["上海", "zh-CN", "Shanghai"],
  ["北京", "zh-CN", "Shanghai"],
  ["中国", "zh-CN", "Shanghai"],
  ["洛杉矶", "zh-CN", "Los Angeles"],
])("%s finds its time zone in %s", (words, locale, place) => {
  const found = Intl.supportedValuesOf("timeZone").filter((zone) => zoneWords(zone, locale).includes(words));
  expect(found.map(zonePlace)).toContain(place);
});

test("a zone is in the list, by whichever of its names a device calls it", () => {
  const listed = ["Asia/Kolkata", "Asia/Calcutta", "Europe/Kyiv", "Asia/Ho_Chi_Minh", "US/Pacific"].map(listedZone);
  expect(Intl.supportedValuesOf("timeZone")).toEqual(expect.arrayContaining(listed));
});
