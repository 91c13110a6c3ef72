import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { sendMode, useChosenMode } from "./modes.ts";

test("what another window chooses for a text counts here, too, but brings back no mode of a message on its way", () => {
  const { result } = renderHook(() => ["a", "b"].map((composer) => useChosenMode(composer, true)));
  const modes = () => result.current.map(({ mode }) => mode);
  const hear = (oldValue: object, newValue: object) =>
    act(() => {
      const [before, now] = [JSON.stringify(oldValue), JSON.stringify(newValue)];
      window.dispatchEvent(
        new StorageEvent("storage", { key: STORAGE_KEYS.composerModes, oldValue: before, newValue: now }),
      );
    });
  act(() => void result.current[0]?.selectComposerMode("plan"));
  let arrived = () => {};
  act(() => void (arrived = sendMode("a")));
  hear({ a: "plan" }, { a: "plan", b: "goal" });
  expect(modes()).toEqual([undefined, "goal"]);
  hear({ a: "plan", b: "goal" }, { a: "plan" });
  expect(modes()).toEqual([undefined, undefined]);
  arrived();
});
