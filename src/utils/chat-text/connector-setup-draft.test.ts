import { expect, test } from "vitest";
import { parseConnectorSetupDraft } from "./connector-setup-draft.ts";
import { stripAppBlock, stripConnectorSetupDraftFences } from "./fenced-blocks.ts";

const fence = (value: unknown, label = "morvane-connector-setup") =>
  `Here:\n\n\`\`\`${label}\n${typeof value === "string" ? value : JSON.stringify(value)}\n\`\`\`\n`;
const api = { version: 1, kind: "custom_api", config: { name: "Weather" } };
const template = {
  version: 2,
  kind: "custom_api",
  template_id: "t",
  template_version: 3,
  variables: { city: " Oslo " },
};
const read = (...values: unknown[]) => parseConnectorSetupDraft(values.map((value) => fence(value)).join("\n"));

test("a proposal keeps what is safe and drops what isn't readable", () => {
  const config = {
    name: " Weather ",
    url: 5,
    endpoints: [{ endpoint_path: "/now" }, "no"],
    bridge_config: { command: "npx", args: ["-y", "x".repeat(257)], env_keys: ["KEY", "9KEY"], allowed_hosts: [] },
  };
  expect(read({ ...api, config })).toEqual({
    version: 1,
    kind: "custom_api",
    connection: {
      kind: "custom_api",
      name: "Weather",
      endpoints: [{ endpoint_path: "/now", tool_name: "", risk_level: "read" }],
      bridge_config: { command: "npx", args: ["-y"], env_keys: ["KEY"], allowed_hosts: [] },
    },
  });
});

test.each([
  ["two of one version", [template, template], undefined],
  ["two kinds", [api, { ...template, kind: "custom_mcp" }], undefined],
  ["the newest version counts", [api, { ...api, version: 3 }], 3],
  ["version 3 may come without a connection", [{ version: 3, kind: "custom_mcp" }], 3],
  ["an unreadable one doesn't count", [api, { ...api, config: {} }, "{"], 1],
  ["a credential field at any depth", [{ ...api, config: { name: "x", endpoints: [{ Token: "" }] } }], undefined],
  ["a credential in a text", [{ ...api, config: { name: "x", url: "https://a:b1@x.test" } }], undefined],
  ["a longer name is no credential field", [{ ...api, config: { name: "x", tokenizer: "bpe" } }], 1],
  [
    "seventeen variables",
    [{ ...template, variables: Object.fromEntries([...Array(17).keys()].map((at) => [`v${at}`, ""])) }],
    undefined,
  ],
  ["a tab in a variable", [{ ...template, variables: { a: "b\tc" } }], undefined],
  ["a variable for a key", [{ ...template, variables: { apiKey: "" } }], undefined],
  ["a template", [template], 2],
  ["a template that needs nothing", [{ ...template, variables: null }], 2],
])("%s", (_, values, version) => {
  expect(read(...values)?.version).toBe(version);
});

const app = "<!-- morvane-app -->";
test.each([
  [`${fence(api)}\nGood?`, "Here:\n\nGood?"],
  [fence("{}", "MORVANE-Camera-Enrollment"), "Here:"],
  [`${fence("a", "morvane-hardware-enrollment")}${fence("b", "morvane-connector-enrollment")}`, "Here:\nHere:"],
  [fence(api).slice(0, -5), fence(api).slice(0, -5).trim()],
  [fence(api, "json"), fence(api, "json").trim()],
  [" ".repeat(200_000) + fence(api), "Here:"],
])("machine blocks leave the shown text", (reply, shown) => {
  expect(stripConnectorSetupDraftFences(reply)).toBe(shown);
});

test.each([
  [`Done. \n${app}code<!-- /morvane-app -->\n\nOpen it.`, "Done.\n\nOpen it."],
  [`Done.\n${app}code`, "Done."],
  ["No app", "No app"],
])("the code of an app leaves the shown text", (reply, shown) => {
  expect(stripAppBlock(reply)).toBe(shown);
});
