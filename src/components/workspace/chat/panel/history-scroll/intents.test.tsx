import { expect, test } from "vitest";
import { isDownwardScrollIntent, isUpwardScrollIntent } from "./intents.ts";

test("what turns the list, and what is meant for something else", () => {
  const list = document.createElement("div");
  const field = list.appendChild(document.createElement("textarea"));
  // The page of this test makes wheel events without keys.
  const wheel = (deltaY: number, ctrlKey = false) => Object.assign(new WheelEvent("wheel", { deltaY }), { ctrlKey });
  const key = (name: string, shiftKey = false) => new KeyboardEvent("keydown", { key: name, shiftKey });
  const way = (event: Event, on: Element = list) => {
    on.dispatchEvent(event);
    return [isUpwardScrollIntent(event, list), isDownwardScrollIntent(event)].map(Number).join("");
  };
  expect([way(wheel(-1)), way(wheel(1)), way(wheel(-1, true)), way(wheel(1, true))]).toEqual(["10", "01", "00", "00"]);
  expect(["Home", "End", " ", "a"].map((name) => way(key(name)))).toEqual(["10", "01", "01", "00"]);
  expect([way(key(" ", true)), way(key(" "), field), way(key("End"), field)]).toEqual(["10", "00", "00"]);
});
