import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { languages } from "#shared/languages.ts";
import { count, isRecord, list, optional, record, text } from "#shared/readers.ts";
import { seededDevices } from "../../seeds.ts";
import { chatStateOf, scriptFor } from "../chat/state.ts";
import type { Step } from "./steps.ts";

/** What an answer lets the user open, with its size where it tells one. */
const offered = (step: Step): unknown[] => {
  if ("make" in step) return step.make;
  if ("show" in step) return step.show.file_references ?? [];
  const { payload } = "card" in step ? (step.card as Record<string, unknown>) : {};
  return isRecord(payload) ? [payload["items"] ?? []].flat() : [];
};
const file = record({ path: text(), size: optional(count) });

test("the files that the demo's agents offer lie on their device", async () => {
  for (const { scenario, firstFiles = "", madeFiles = {} } of seededDevices) {
    const turns = [...(scenario.sessions ?? []).flatMap(({ turns = [] }) => turns), ...scenario.turns];
    for (const { path, size } of list(file)(turns.flatMap(({ steps }) => steps.flatMap(offered))) ?? []) {
      if (scenario.files?.[path] ?? madeFiles[path]) continue;
      const found = await stat(join(firstFiles, path));
      expect({ path, size }).toEqual({ path, size: size && found.size });
    }
  }
});

test.each(languages)("what a new chat suggests in %s is answered in that language", async (language) => {
  const file = new URL(`../../../src/i18n/locales/${language}/chat.first.json`, import.meta.url);
  const { landing } = JSON.parse(await readFile(file, "utf8")) as {
    landing: { starts: Record<string, string>; plan: string };
  };
  const found = [...Object.values(landing.starts), landing.plan].map((text) => {
    const chat = chatStateOf(0);
    scriptFor(chat, text);
    return text.toLowerCase().includes(chat.scripts.find(({ used }) => used)?.when?.toLowerCase() ?? "none");
  });
  // In these two the home understands what is to be planned, whatever it is.
  expect(found).toEqual([true, true, true, !["en", "zh-CN"].includes(language)]);
});

test.each([
  ["Plan next week’s dinners from what is in the pantry", "dinner"],
  ["I am planning a party", "party"],
  ["用英文发送party", "party"],
  ["Delete the photos that exist twice", "delete + twice"],
  ["Delete my last meeting", undefined],
  ["What's for breakfast?", undefined],
  ["Water the plants, please", undefined],
  ["How long is the flight to Lisbon?", undefined],
  ["好的，请创建“Heating report every Monday”。", "请创建"],
  ["不用创建“Heating report every Monday”。", "不用创建"],
])("a stranger who asks “%s” is answered on that", (text, when) => {
  const chat = chatStateOf(0);
  scriptFor(chat, text);
  expect(chat.scripts.find(({ used }) => used)?.when).toBe(when);
});
