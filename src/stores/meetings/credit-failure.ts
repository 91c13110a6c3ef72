import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import {
  isUserCreditsInsufficientError,
  USER_CREDITS_INSUFFICIENT_CODE,
} from "#src/stores/chat/converters/errors/index.ts";

const CREDIT_CODE = /^(user_credits_insufficient|insufficient_(user_)?credits)$/i;
const CREDIT_WORD = new RegExp(`\\b${USER_CREDITS_INSUFFICIENT_CODE}\\b`, "i");

type Failure = Pick<Meeting, "status" | "audio_path" | "error_code" | "error">;

/** Whether a recording wasn't transcribed because the user's credits are used up. What merely speaks of credits doesn't count. */
export function isMeetingCreditFailure({ status, audio_path: sound, error_code: code = "", error }: Failure): boolean {
  if (status !== "failed" || !sound) return false;
  if (code.trim()) return CREDIT_CODE.test(code.trim());
  const said = error ?? "";
  return CREDIT_CODE.test(said.trim()) || CREDIT_WORD.test(said) || isUserCreditsInsufficientError({ message: said });
}
