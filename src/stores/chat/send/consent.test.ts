import { expect, onTestFinished, test } from "vitest";
import { holdUnasked, reviewWith, sendConsent } from "./consent.ts";

test("what was left waiting by the last start leaves only once its user could be asked", async () => {
  expect(sendConsent.review("main", "c")).toBe(true);
  onTestFinished(holdUnasked());
  const waiting = sendConsent.review("main", "c");
  expect(waiting).not.toBe(true);
  const end = reviewWith(() => Promise.resolve(false));
  expect(await waiting).toBe(false);
  end();
  // The window has no one to ask again.
  const later = sendConsent.review("main", "c");
  onTestFinished(reviewWith(() => true));
  expect(await later).toBe(true);
});
