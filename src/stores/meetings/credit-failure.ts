import { fetchCloudCreditOverviewOptional } from "#src/services/billing/ledger.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  isUserCreditsInsufficientError,
  USER_CREDITS_INSUFFICIENT_CODE,
} from "#src/utils/chat/converters/errors/index.ts";
import { isCloudModel } from "#src/stores/workspace/models/chat-model.ts";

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

/** Older devices don't keep why a recording has failed. */
const saysNothing = ({ status, audio_path: sound, error_code: code, error }: Failure): boolean =>
  status === "failed" && Boolean(sound) && !code?.trim() && !error?.trim();

/** Where the device doesn't say it: whether its agent works with the cloud, and nothing is left to pay that with. */
export async function checkLegacyMeetingCredits(
  meeting: Failure & Pick<Meeting, "agent_id">,
  client: Pick<LocalServerClient, "getAgentModelState">,
): Promise<boolean> {
  if (!saysNothing(meeting)) return false;
  try {
    const { models, effective_model_id: used } = await client.getAgentModelState(meeting.agent_id);
    if (!isCloudModel(models.find(({ id }) => id === used))) return false;
    const { balance } = await fetchCloudCreditOverviewOptional();
    return balance !== null && balance <= 0;
  } catch (error) {
    console.warn("[meeting] the credits of a failed meeting can't be read:", error);
    return false;
  }
}
