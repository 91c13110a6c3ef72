import { afterEach, expect, test } from "vitest";
import { buildCrashReport, buildCrashSummary, maskedPath } from "./crash-report.ts";

afterEach(() => {
  location.hash = "";
});

const named = (name: string, message = "broken") => Object.assign(new Error(message), { name, stack: "" });
const built = "0 (unbuilt) · /";

test.each<[string, unknown, string]>([
  ["a text", "plain", "Error: plain"],
  ["nothing", undefined, "Error: undefined"],
  ["a value without text", Object.create(null), "Error: "],
  ["a known error", named("TypeError"), "TypeError: broken"],
  ["a name with a space", named("My Error"), "Error: broken"],
  ["a name of another kind", named("AdaLovelace"), "Error: broken"],
  ["two lines", named("Error", "one\ntwo"), "Error: one"],
  ["a long line", named("Error", "x".repeat(300)), `Error: ${"x".repeat(200)}…`],
  ["a private line", named("Error", "no ada@example.com"), "Error: no <removed>"],
])("the summary of %s", (_, error, first) => {
  expect(buildCrashSummary({ error })).toBe(`${first}\n${built}`);
});

test.each([
  ["#/workspace/chat/agent-7?x=1", "/workspace/…"],
  ["#/signin?redirectTo=/a/b", "/signin"],
  ["#/", "/"],
])("the address %s is shown as %s", (hash, shown) => {
  location.hash = hash;
  expect(maskedPath()).toBe(shown);
});

test("the report adds what support needs", () => {
  const error = Object.assign(new Error("one\ntwo"), { stack: "Error: secret\n    at a (/home/ada/x.js:1:2)\nmore" });
  const componentStack = "\n    at div\n    at ChatPanel (app.js:1)\n    at Shell";
  expect(buildCrashReport({ error, eventId: "e1", componentStack, routeId: "/workspace/chat/$agentId" })).toBe(
    [
      "Error: one\nChatPanel\n0 (unbuilt) · /workspace/chat/$agentId",
      "eventId: e1",
      "Error: one\ntwo",
      "    at a (~/x.js:1:2)",
      `Component stack:${componentStack}`,
    ].join("\n\n"),
  );
});
