import { expect, test } from "vitest";
import { slackManualManifestFromResponse } from "./slack-manifest.ts";

const manifest = {
  display_information: { name: "Tolv" },
  oauth_config: { scopes: { bot: ["chat:write", "im:read"] } },
};
const turned = { oauth_config: manifest.oauth_config, display_information: manifest.display_information };
const page = (filledIn: unknown, more = "") =>
  `https://api.slack.com/apps?${new URLSearchParams({ new_app: "1", manifest_json: JSON.stringify(filledIn) })}${more}`;

test.each<[what: string, answer: unknown, state: string | undefined]>([
  ["a page with the same in another order", { manifest, create_url: page(turned) }, "ready"],
  [
    "a page that asks for more rights than the manifest",
    { manifest, create_url: page({ ...manifest, x: 1 }) },
    "rejected",
  ],
  ["a page with something more in its address", { manifest, create_url: page(manifest, "&team=1") }, "rejected"],
  ["a page elsewhere", { manifest, create_url: page(manifest).replace("api.slack.com", "slack.example") }, "rejected"],
  [
    "no page, as it would be too long",
    { manifest, create_url: null, create_url_omitted_reason: "too_long" },
    "too-long",
  ],
  ["no page for another reason", { manifest, create_url_omitted_reason: "x" }, "unavailable"],
  ["an older device's bare manifest", { ...manifest, manifest_json_text: "{}" }, "legacy"],
  ["no manifest", { manifest: "x", create_url: "x" }, undefined],
])("Slack's page for a new app: %s", (_, answer, state) => {
  const read = slackManualManifestFromResponse(answer);
  expect(read?.createUrlState).toBe(state);
  expect(read?.createUrl !== null && read !== undefined).toBe(state === "ready");
});
