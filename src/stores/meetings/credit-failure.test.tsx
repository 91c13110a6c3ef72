import { expect, test, vi } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { useConnectionStore } from "../connection/index.ts";
import { checkLegacyMeetingCredits, isMeetingCreditFailure } from "./credit-failure.ts";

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

test("where an older device doesn’t say why it failed, an empty account does", async () => {
  const { home } = await connectedPage();
  const { book } = home.clouds.Global.credits("demo@example.com");
  const client = useConnectionStore.getState().result?.client ?? expect.fail();
  const meeting = { ...failed, agent_id: "main" };
  const lacksCredits = () => checkLegacyMeetingCredits(meeting, client);
  expect(await lacksCredits()).toBe(false);
  book.spent.push({ at: Math.floor(home.world.now() / 1000), milli: 1_000_000_000 });
  expect(await lacksCredits()).toBe(true);
  expect(await checkLegacyMeetingCredits({ ...meeting, error: "no valid speech" }, client)).toBe(false);
  vi.spyOn(console, "warn").mockReturnValue();
  expect(await checkLegacyMeetingCredits({ ...meeting, agent_id: "nobody" }, client)).toBe(false);
  vi.restoreAllMocks();
});
