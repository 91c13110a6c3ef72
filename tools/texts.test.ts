import { expect, test } from "vitest";
import { compareTexts } from "./texts.ts";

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
