import { expect, test } from "vitest";
import { chatConnectorAuthorizationFromLink, prepareChatConnectorAuthorization } from "./chat-link.ts";

const state = "state-0123456789";
const link = (more = "") => `/workspace/connectors?connectorProvider=feishu&authorizationState=${state}${more}`;
const asked = { provider: "feishu", state } as const;

test.each([
  ["the link of an agent", link(), asked],
  ["a link to elsewhere", `https://example.com${link()}`, undefined],
  ["more than such a link says", link("&next=1"), undefined],
  ["a place within the page", link("#a"), undefined],
  ["a service that has none", link().replace("feishu", "slack"), undefined],
  ["an attempt without a proper name", link("!"), undefined],
])("%s", (_, href, read) => {
  expect(chatConnectorAuthorizationFromLink(href)).toEqual(read);
});

const NOW = Date.parse("2027-01-01T10:00:00Z");
const pending = {
  state,
  provider_id: "feishu",
  status: "pending",
  expires_at: "2027-01-01T10:05:00Z",
  authorization_method: "device_code",
  authorize_url: "https://accounts.feishu.cn/oauth/v1/device/verify?user_code=a",
};

test("an attempt goes on where the cloud says, and not at all when it is over", () => {
  const prepare = (change: object) => prepareChatConnectorAuthorization(asked, { ...pending, ...change }, NOW);
  expect(prepare({})).toMatchObject({ completed: false, authorization: { authorize_url: pending.authorize_url } });
  expect(prepare({ status: "active", connection_id: "c1" })).toMatchObject({
    completed: true,
    authorization: { authorize_url: "" },
  });
  const refused = [
    [{ provider_id: "lark" }, "state_invalid"],
    [{ status: "failed" }, "not_pending"],
    [{ expires_at: "2027-01-01T09:00:00Z" }, "expired"],
    [{ authorize_url: "https://example.com/" }, "url_invalid"],
  ] as const;
  for (const [change, reason] of refused) expect(() => prepare(change)).toThrow(reason);
});
