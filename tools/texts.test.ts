import { expect, test } from "vitest";
import { compareTexts, notBrought } from "./texts.ts";
import { compareTranslation } from "./translations.ts";

const tables = {
  common: { retry: "Try again", old: "Old", unread_one: "One", unread_other: "More" },
  chat: { status: { thinking: "", done: "" }, steps: { a: { title: "" }, b: { title: "" } }, terms: ["a", "b"] },
};
const source = `
  t("common:retry"); t("unread", { count }); t("chat:gone");
  const label = t(\`status.\${state}\`); t(\`chat:steps.\${step}.title\`); t(\`chat:nowhere.\${step}\`);
  \`\${anything}\`; "chat:terms"; "https://example.com";
`;

test("texts that are used and missing, and texts that nothing uses", () => {
  expect(compareTexts(tables, [source])).toEqual({
    missing: ["chat:gone", "chat:nowhere.${step}"],
    unused: ["common:old"],
  });
});

test.each([
  [`import { t } from "#src/i18n/index.ts"; t("photos:title"); t("files:of-the-first-screen");`, ["photos"]],
  [`import { useTranslation } from "#src/i18n/index.ts"; useTranslation(["common", "photos"]); t("a");`, ["photos"]],
  [`import { t } from "#src/i18n/photos.ts"; t("photos:title"); t(\`files:a.\${name}\`, { count });`, ["files"]],
  [`import "#src/i18n/photos.ts"; import { t } from "#src/i18n/files.ts"; t("photos:a"); t("files:a.b");`, []],
  [`i18n.getFixedT("en", "photos")("a"); <Trans ns="files" i18nKey="d" />;`, ["photos", "files"]],
  [`const kind = "photos"; const file = "a";`, []],
])("texts that a file uses and nobody brings: %s", (source, expected) => {
  expect(notBrought({ photos: { title: "", a: "" }, files: { a: { b: "", c_one: "" }, d: "" } }, source)).toEqual(
    expected,
  );
});

const english = new Map(
  Object.entries({
    "a:files_one": "1 file",
    "a:files_other": "{{count}} files",
    "a:found": "{{count}} found",
    "a:b": "<x>Go</x> {{name}}",
  }),
);
test.each([
  [
    "de",
    {
      "a:files_one": "1 Datei",
      "a:files_other": "{{count}} Dateien",
      "a:found": "{{count}} da",
      "a:b": "{{name}}: <x>Los</x>",
    },
    [],
  ],
  [
    "zh-TW",
    { "a:files_other": "{{count}} 個檔案", "a:found": "找到 {{count}} 个", "a:b": "<x>请</x>前往{{name}}" },
    ["wrong a:found with 个", "wrong a:b with 请, without a blank beside a name"],
  ],
  ["ja", { "a:files_other": "{{count}}件", "a:found": "{{count}}件", "a:b": "<x>へ</x>{{name}}" }, []],
  [
    "fr",
    {
      "a:files_one": "1 fichier",
      "a:files_other": "{{count}} fichiers",
      "a:found_one": "{{count}} trouvé",
      "a:found_other": "{{count}} trouvés",
      "a:b": "Aller {{nom}}",
      "a:old": "Vieux",
    },
    [
      "wrong a:files_one with 1, also for 0",
      "wrong a:b without <x>, without </x>, without {{name}}, with {{nom}}",
      "unused a:old",
    ],
  ],
  [
    "ko",
    { "a:files_one": "1개", "a:files_other": "파일", "a:found": "", "a:b": "<x>가기</x> {{name}}" },
    ["wrong a:files_other without {{count}}", "missing a:found", "unused a:files_one"],
  ],
] as const)("what a translation has to have: %s", (language, own, expected) => {
  const findings = compareTranslation(language, english, new Map(Object.entries(own)));
  const inShort = findings.map((line) =>
    /^(\w+) +(\S+)(?: {2}(with.*): )?/.exec(line)?.slice(1).filter(Boolean).join(" "),
  );
  expect(inShort).toEqual(expected);
});
