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

test("what is set up by a link of a reply is given to no other chat than its own", () => {
  const link = (agent: string, chat: string) =>
    `/workspace/chat?settings=connectors&hardwareSetupAgentId=${agent}&hardwareSetupSessionId=${chat}`;
  const here = { agentId: "main", conversationId: "7" };
  expect(internalRouteOf(link("main", "7"), here)).toBe(link("main", "7"));
  const without = "/workspace/chat?settings=connectors&hardwareSetupAgentId=main";
  expect(internalRouteOf(link("main", "family"), here)).toBe(without);
  expect(internalRouteOf(`${link("main", "7")}&hardwareSetupSessionId=family`, here)).toBe(without);
  expect(internalRouteOf(link("main", "7"))).toBe("/workspace/chat?settings=connectors");
  const back = `/workspace/apps/pantry?from=${encodeURIComponent(link("main", "family"))}`;
  expect(internalRouteOf(back, here)).toBe("/workspace/apps/pantry");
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
