import { count, filledText, flag, from, isRecord, list, optional, record, type ReadBy } from "#shared/readers.ts";
import { badAnswer } from "../auth-proxy-error.ts";
import { vornAuthedQcapJSON } from "../gateway-calls.ts";
import { readVornBundle } from "../token-bundles.ts";
import { runMfaRotation } from "./mfa-rotation.ts";
import { readSentCode, type SentCode } from "./proof-calls.ts";

const MFA = "/api/vorn/v1/me/mfa";

const mfaStatus = record({ totp_bound: flag, backup_codes_remaining: count });
export type MfaStatus = ReadBy<typeof mfaStatus>;

const totpChange = record({
  txnId: from("txn_id", filledText(200)),
  /** Both only for an authenticator that is being added. */
  secret: optional(filledText(200)),
  otpauthUrl: optional(filledText(2000), "otpauth_url"),
});
export type TotpChange = ReadBy<typeof totpChange>;

/** What shows whose account it is: the password, or the code that `sendTotpEnrollCode` has sent. */
export type OwnerProof = { password: string } | { code: string };

export async function getAccountMfaStatus(): Promise<MfaStatus> {
  const status = mfaStatus(await vornAuthedQcapJSON("GET", MFA));
  if (!status) throw badAnswer("", "The state of the second factor can't be read");
  return status;
}

export const sendTotpEnrollCode = async (): Promise<SentCode> =>
  readSentCode(await vornAuthedQcapJSON("POST", `${MFA}/totp/send-code`, { body: {} }));

async function begin(action: "enable" | "disable", proof: OwnerProof): Promise<TotpChange> {
  const change = totpChange(await vornAuthedQcapJSON("POST", `${MFA}/totp/init`, { body: { action, ...proof } }));
  if (!change || (action === "enable" && !change.secret)) throw badAnswer("", "The answer of totp/init can't be read");
  return change;
}
export const initTotpEnroll = (proof: OwnerProof): Promise<TotpChange> => begin("enable", proof);
export const initTotpDisable = (proof: OwnerProof): Promise<TotpChange> => begin("disable", proof);

/** Completes either change with a code of the authenticator. Both replace the session's tokens. */
const confirm = (txnId: string, code: string): Promise<void> =>
  runMfaRotation(async (pinnedAccessToken, signal) => {
    const body = { txn_id: txnId, code };
    const answer = await vornAuthedQcapJSON("POST", `${MFA}/totp/confirm`, { body, pinnedAccessToken, signal });
    return { token: readVornBundle(isRecord(answer) ? answer["token"] : undefined) };
  });
export const confirmTotpEnroll = confirm;
export const disableTotp = confirm;

const backupCodes = record({ codes: list(filledText(10), 100) });

/** The codes before no longer work. */
export async function generateBackupCodes(): Promise<string[]> {
  const answer = backupCodes(await vornAuthedQcapJSON("POST", `${MFA}/backup-codes`, { body: {}, repeatable: true }));
  if (!answer?.codes.length) throw badAnswer("", "The backup codes can't be read");
  return answer.codes;
}
