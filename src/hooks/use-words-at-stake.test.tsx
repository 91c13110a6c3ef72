import { renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { tokenStorage } from "#src/utils/session/index.ts";
import { useWordsAtStake } from "./use-words-at-stake.ts";

test("a browser asks before it leaves a page with unsaved words, unless their user has signed out", () => {
  tokenStorage.setTokens("at", "rt", "", 60, { resetUserMetadata: true });
  onTestFinished(() => tokenStorage.clear());
  const { rerender } = renderHook((areAtStake: boolean) => useWordsAtStake(() => areAtStake), { initialProps: false });
  const mayLeave = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(mayLeave()).toBe(true);
  rerender(true);
  expect(mayLeave()).toBe(false);
  tokenStorage.clear();
  expect(mayLeave()).toBe(true);
});
