import { expect, test } from "vitest";
import { integrationSettingsSearch } from "#src/utils/connectors/integration-settings-search.ts";
import { internalRouteOf, splitInternalRoute } from "./internal-routes.ts";

test.each([
  ["/workspace/chat", "/workspace/chat"],
  ["/workspace/chat/main?conversationId=7", "/workspace/chat/main?conversationId=7"],
  ["/workspace/apps/pantry", "/workspace/apps/pantry"],
  ["/workspace/apps", undefined],
  ["/workspace/chat/main/more", undefined],
  ["/workspace/chat/%2e%2e/dev", undefined],
  ["//evil.test/workspace/chat", undefined],
  ["/\\evil.test/workspace/chat", undefined],
  ["https://app.invalid/workspace/chat", undefined],
])("%s leads to %s", (href, route) => {
  expect(internalRouteOf(href)).toBe(route);
});

test("a link to the user's connections opens their settings over the current page", () => {
  const { pathname, search } = splitInternalRoute("/workspace/im?connect=lark&agent=main");
  const current = { conversationId: "7", settings: "account", connectorProvider: "x", imConnect: "old" };
  const expected = { conversationId: "7", settings: "im", imConnect: "lark", imAgent: "main" };
  expect(integrationSettingsSearch(pathname, search)?.(current)).toEqual(expected);
  const mail = splitInternalRoute("/workspace/connectors?connectorProvider=mail&conversationId=8&settings=im");
  expect(integrationSettingsSearch(mail.pathname, mail.search)?.(current)).toEqual({
    conversationId: "7",
    settings: "connectors",
    connectorProvider: "mail",
  });
  expect(integrationSettingsSearch("/workspace/store", search)).toBeUndefined();
});
