import { expect, onTestFinished, test } from "vitest";
import { tellCutTexts } from "./cut-texts.ts";

test("a name that is cut can be read whole while the pointer is on it", () => {
  document.body.innerHTML = `<ul><li class="truncate">A long name</li><li class="truncate">Short</li><li title="Its own"><b class="truncate">Another long name</b></li></ul>`;
  onTestFinished(() => document.body.replaceChildren());
  onTestFinished(tellCutTexts());
  const names = [...document.querySelectorAll(".truncate")];
  for (const name of names)
    Object.defineProperty(name, "scrollWidth", { value: name.textContent.length > 6 ? 100 : 0 });
  const titles = names.map((name) => {
    name.dispatchEvent(new Event("pointerover", { bubbles: true }));
    return names.map((one) => one.getAttribute("title"));
  });
  expect(titles).toEqual([
    ["A long name", null, null],
    [null, null, null],
    [null, null, null],
  ]);
});
