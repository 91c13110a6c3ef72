import { expect, test } from "vitest";
import { compareTexts, notBrought } from "./texts.ts";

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
