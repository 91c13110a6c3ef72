import { expect, onTestFinished, test, vi } from "vitest";
import { reportHomeAssistantCallback } from "./home-assistant-login.ts";

test.each([
  ["our own page", () => location.origin, 1],
  ["a page of somebody else", () => "https://elsewhere.example", 0],
  ["nobody", () => "", 0],
])("the code goes to the page that asked: %s", (_, origin, times) => {
  const postMessage = vi.fn();
  vi.stubGlobal("opener", { postMessage });
  vi.stubGlobal("close", () => {});
  const { name } = window;
  onTestFinished(() => {
    vi.unstubAllGlobals();
    window.name = name;
  });
  window.name = `morvane-home-assistant-callback:${origin()}`;
  history.replaceState(null, "", "/?code=c&state=s");
  reportHomeAssistantCallback();
  expect(postMessage).toHaveBeenCalledTimes(times);
  if (times) expect(postMessage.mock.calls[0]?.[1]).toBe(location.origin);
  expect(location.search).toBe("");
});
