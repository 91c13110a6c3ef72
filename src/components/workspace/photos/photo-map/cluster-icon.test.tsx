import { expect, test } from "vitest";
import { clusterHtml } from "./cluster-icon.ts";

test("whatever a picture's address holds stays text, and counts are whole", () => {
  const place = document.createElement("div");
  const address = `/t?path=/a"onload="x('1')" <b>&amp;.jpg`;
  place.innerHTML = clusterHtml(address, 12.6, (count) => `<i>${count}</i>`);
  const picture = place.querySelector("img");
  expect(picture?.getAttribute("src")).toBe(address);
  expect([picture?.hasAttribute("onload"), place.querySelector("b, i")]).toEqual([false, null]);
  expect(place.textContent).toBe("<i>13</i>");
  place.innerHTML = clusterHtml(undefined, -4);
  expect([place.textContent, place.querySelector("img")?.src.startsWith("data:image/svg")]).toEqual(["0", true]);
});
