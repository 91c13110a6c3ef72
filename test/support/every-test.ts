import { aroundEach, expect, vi } from "vitest";
import { withOwnClocks } from "./own-clocks.ts";

/**
 * What a test can leave in the page, which all files of a process share: parts of the body, and styles on `html`. The place
 * of the overlays stays there, and so does the one of the notices, which is a property of its own.
 */
function pageNow() {
  const { body, documentElement: html } = globalThis.document ?? {};
  const parts = Array.from(body?.children ?? []).flatMap((part) =>
    part.id === "overlay-root" ? [...part.children] : part,
  );
  return { parts, style: html?.getAttribute("style")?.replaceAll(/--[^;]*;? ?/g, "") ?? "" };
}

aroundEach(async (run) => {
  const before = pageNow();
  await withOwnClocks(run);
  const { parts, style } = pageNow();
  const areLeft = vi.isFakeTimers();
  const left = parts.filter((part) => !before.parts.includes(part));
  // Only the test that has left them fails, and none after it.
  vi.useRealTimers();
  for (const part of left) part.remove();
  if (style !== before.style) document.documentElement.removeAttribute("style");
  expect(areLeft, "clocks that this test leaves to those after it").toBe(false);
  expect([left.map(({ outerHTML }) => outerHTML.slice(0, 200)), style], "what this test leaves in the page").toEqual([
    [],
    before.style,
  ]);
});
