import { randomUUID } from "node:crypto";
import { oneOf, optional, record, text } from "#shared/readers.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { noBody } from "../http/routes.ts";
import { isCodeOf, newSecret } from "../totp.ts";
import { isPassword, newBackupCodes, takeBackupCode } from "./accounts.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, signedDeviceBearer } from "./families.ts";
import { channelsOf } from "./flows.ts";
import type { Flow } from "./flows.ts";
import type { Account } from "./state.ts";

const CHANGE_LIFE_S = 600;
const MAX_WRONG_CODES = 5;
const path = "/api/vorn/v1/me/mfa";

type Change = { account: string; secret?: string; expiresAt: number; wrongCodes: number };

/** Authenticators that are being added or taken away, and the codes that go to accounts without a password. */
export class SecondFactors {
  readonly changes = new BoundedMap<string, Change>(1000);
  readonly proofs = new BoundedMap<string, Flow>(1000);
}

/** The user's authenticator as a second factor of every sign-in. */
export const secondFactor = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  route("GET", path, noBody, (_asked, { account }) => ({
    totp_bound: account.totp !== undefined,
    backup_codes_remaining: account.backupCodes?.length ?? 0,
  })),
  route("POST", `${path}/totp/send-code`, noBody, (_asked, { cloud, account }) => {
    const channel = channelsOf(account).find(({ type }) => type === "email" || type === "phone");
    if (!channel) throw new Refusal("bad_request", "NO_VERIFICATION_METHOD");
    const flow = cloud.flows.open("second-factor", { account });
    const sent = cloud.flows.useChannel(flow, channel.id);
    cloud.secondFactors.proofs.set(account.id, flow);
    return { ...sent, masked: channel.masked };
  }),
  route(
    "POST",
    `${path}/totp/init`,
    record({ action: oneOf("enable", "disable"), password: optional(text(200)), code: optional(text(20)) }),
    ({ body }, { cloud, account }) => {
      requireOwner(cloud, account, body);
      if ((body.action === "enable") === (account.totp !== undefined)) {
        throw new Refusal("conflict", account.totp ? "MFA_ALREADY_BOUND" : "MFA_NOT_BOUND");
      }
      const id = `txn_${randomUUID()}`;
      const secret = body.action === "enable" ? newSecret() : undefined;
      const expiresAt = cloud.now() + CHANGE_LIFE_S;
      cloud.secondFactors.changes.set(id, { account: account.id, expiresAt, wrongCodes: 0, ...(secret && { secret }) });
      return {
        txn_id: id,
        expires_in: CHANGE_LIFE_S,
        ...(secret && { secret, otpauth_url: otpauth(account, secret) }),
      };
    },
  ),
  route(
    "POST",
    `${path}/totp/confirm`,
    record({ txn_id: text(100), code: text(20) }),
    ({ body }, { cloud, account, session }) => {
      const change = cloud.secondFactors.changes.get(body.txn_id);
      if (!change || change.account !== account.id || change.expiresAt <= cloud.now()) {
        throw new Refusal("not_found", "STEP_UP_TXN_NOT_FOUND");
      }
      if (change.wrongCodes >= MAX_WRONG_CODES) throw new Refusal("bad_request", "CHALLENGE_TOO_MANY_ATTEMPTS");
      const code = body.code.trim();
      const isRight =
        isCodeOf(change.secret ?? account.totp ?? "", code, cloud.now()) ||
        (!change.secret && takeBackupCode(account, code));
      if (!isRight) {
        change.wrongCodes += 1;
        throw new Refusal("bad_request", "CHALLENGE_INVALID");
      }
      cloud.secondFactors.changes.delete(body.txn_id);
      delete account.backupCodes;
      if (change.secret) account.totp = change.secret;
      else delete account.totp;
      return { token: cloud.tokens.deviceBundle(account, session) };
    },
  ),
  route("POST", `${path}/backup-codes`, noBody, (_asked, { account }) => {
    if (!account.totp) throw new Refusal("conflict", "MFA_NOT_BOUND");
    return { codes: newBackupCodes(account) };
  }),
]);

function requireOwner(cloud: Cloud, account: Account, { password, code }: { password?: string; code?: string }): void {
  if (password !== undefined) {
    if (!isPassword(account, password)) throw new Refusal("bad_request", "INVALID_PASSWORD");
    return;
  }
  const flow = cloud.secondFactors.proofs.get(account.id);
  if (!flow) throw new Refusal("bad_request", "CHALLENGE_INVALID");
  cloud.flows.prove(flow, code ?? "");
}

function otpauth(account: Account, secret: string): string {
  const label = encodeURIComponent(`Morvane Tolv:${account.email ?? account.phone ?? account.username}`);
  return `otpauth://totp/${label}?${new URLSearchParams({ secret, issuer: "Morvane Tolv" }).toString()}`;
}
