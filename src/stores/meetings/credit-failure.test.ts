import { expect, test } from "vitest";
import { isMeetingCreditFailure } from "./credit-failure.ts";

const failed = { status: "failed", audio_path: "/a.m4a", error: "" } as const;

test.each([
  [{ error_code: " user_credits_insufficient " }, true],
  [{ error_code: "asr_failed", error: "user_credits_insufficient" }, false],
  [{ error: "cloud said USER_CREDITS_INSUFFICIENT" }, true],
  [{ error: 'HTTP 402: {"success": false, "error": "insufficient credits"}' }, true],
  [{ error: "the speakers talked about insufficient credits" }, false],
  [{ error_code: "user_credits_insufficient", audio_path: "" }, false],
  [{ error_code: "user_credits_insufficient", status: "done" as const }, false],
])("%j fails for want of credits: %s", (changes, expected) => {
  expect(isMeetingCreditFailure({ ...failed, ...changes })).toBe(expected);
});
