import { createHash, randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { DEVICE_RESOURCE, DEVICE_SCOPE } from "#shared/cloud-protocol.ts";
import { constant, either, filledText, flag, optional, record, text } from "#shared/readers.ts";
import type { ReadBy } from "#shared/readers.ts";
import { readIdentifier } from "./accounts.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, signed } from "./families.ts";
import type { Flow } from "./flows.ts";
import { signedIn } from "./sign-in.ts";
import type { Account } from "./state.ts";

const CODE_LIFE_S = 300;
const TICKET_LIFE_S = 600;

type GoogleGrant = { email: string; redirectUri: string; codeChallenge: string; nonce: string };
type PhoneTicket = { wechat: string; expiresAt: number; flow?: Flow };

/** What the simulated providers granted and the cloud hasn't redeemed yet. Times are seconds since 1970. */
export class SocialSignIns {
  readonly #grants = new BoundedMap<string, { expiresAt: number; grant: GoogleGrant | { wechat: string } }>(1000);
  readonly #tickets = new BoundedMap<string, PhoneTicket>(1000);
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  grant(grant: GoogleGrant | { wechat: string }): string {
    const code = randomUUID();
    this.#grants.set(code, { expiresAt: this.#now() + CODE_LIFE_S, grant });
    return code;
  }

  /** A code works once, whatever comes of it. */
  redeem(code: string): GoogleGrant | { wechat: string } | undefined {
    const found = this.#grants.get(code);
    this.#grants.delete(code);
    return found && found.expiresAt > this.#now() ? found.grant : undefined;
  }

  askForPhone(wechat: string): Record<string, unknown> {
    const ticket = randomUUID();
    this.#tickets.set(ticket, { wechat, expiresAt: this.#now() + TICKET_LIFE_S });
    return { pending: "phone_required", pending_ticket: ticket, ticket_expires_in: TICKET_LIFE_S };
  }

  ticket(id: string): PhoneTicket {
    const ticket = this.#tickets.get(id);
    if (!ticket) throw new Refusal("bad_request", "SOCIAL_TICKET_INVALID");
    if (ticket.expiresAt <= this.#now()) throw new Refusal("bad_request", "SOCIAL_TICKET_EXPIRED");
    return ticket;
  }

  closeTicket(id: string): void {
    this.#tickets.delete(id);
  }
}

const access = {
  client_platform: constant("web"),
  resource: constant(DEVICE_RESOURCE),
  scope: constant(DEVICE_SCOPE),
};
const googleRequest = record({
  ...access,
  provider: constant("google"),
  authorization_code: filledText(2048),
  code_verifier: text(200),
  redirect_uri: text(2048),
  nonce: text(200),
  link_social_identity: flag,
  expected_related_user_id: optional(text(100)),
});
const wechatRequest = record({
  ...access,
  provider: constant("wechat"),
  code: filledText(2048),
  link_social_identity: constant(false),
});
const phoneNumber = text(40);

export const socialSignIn = family(signed, gatewayEnvelope, (route) => [
  route("POST", "/api/vorn/v1/auth/social-token", either(googleRequest, wechatRequest), ({ body }, { cloud }) =>
    body.provider === "google" ? redeemGoogle(cloud, body) : redeemWechat(cloud, body.code),
  ),

  route(
    "POST",
    "/api/vorn/v1/auth/social-token/phone/send-code",
    record({ pending_ticket: text(100), phone: phoneNumber }),
    ({ body }, { cloud }) => {
      const ticket = cloud.social.ticket(body.pending_ticket);
      const phone = readPhone(body.phone);
      const account = cloud.accounts.find(phone);
      const flow = cloud.flows.open("social-phone", { identifier: phone, ...(account && { account }) });
      const { ok, cooldown } = cloud.flows.sendCode(flow, phone);
      ticket.flow = flow;
      return { ok, cooldown_seconds: cooldown };
    },
  ),

  route(
    "POST",
    "/api/vorn/v1/auth/social-token/complete",
    record({ ...access, pending_ticket: text(100), phone: phoneNumber, code: text(20) }),
    ({ body }, { cloud }) => {
      const { flow, wechat } = cloud.social.ticket(body.pending_ticket);
      const phone = readPhone(body.phone);
      if (flow?.identifier !== phone) throw new Refusal("bad_request", "INVALID_CODE");
      cloud.flows.prove(cloud.flows.find(flow.id, "social-phone"), body.code);
      const account = cloud.accounts.find(phone) ?? cloud.accounts.create({ identifier: phone });
      if (account.wechat && account.wechat !== wechat) throw new Refusal("conflict", "SOCIAL_IDENTITY_ALREADY_IN_USE");
      account.wechat = wechat;
      cloud.social.closeTicket(body.pending_ticket);
      return signedIn(cloud, account);
    },
  ),
]);

function redeemGoogle(cloud: Cloud, asked: ReadBy<typeof googleRequest>): unknown {
  const grant = cloud.social.redeem(asked.authorization_code);
  const challenge = createHash("sha256").update(asked.code_verifier).digest("base64url");
  if (
    !grant ||
    !("email" in grant) ||
    grant.redirectUri !== asked.redirect_uri ||
    grant.codeChallenge !== challenge ||
    grant.nonce !== asked.nonce
  ) {
    throw new Refusal("unauthorized", "INVALID_GRANT");
  }
  return signedIn(cloud, cloud.accounts.linkedTo("google", grant.email) ?? linkGoogle(cloud, grant.email, asked));
}

/** An address that already has an account isn't taken over: its owner must ask for the merge. */
function linkGoogle(cloud: Cloud, email: string, asked: ReadBy<typeof googleRequest>): Account {
  const related = cloud.accounts.find(email);
  if (asked.link_social_identity && related?.id !== asked.expected_related_user_id) {
    throw new Refusal("conflict", "SOCIAL_LINK_IDENTITY_MISMATCH");
  }
  if (!related) return cloud.accounts.create({ identifier: email, google: email });
  if (!asked.link_social_identity) {
    throw new Refusal("conflict", "SOCIAL_ACCOUNT_LINKING_CONFLICT", {
      social_email: email,
      related_user_id: related.id,
    });
  }
  related.google = email;
  return related;
}

function redeemWechat(cloud: Cloud, code: string): unknown {
  const grant = cloud.social.redeem(code.trim());
  if (!grant || !("wechat" in grant)) throw new Refusal("unauthorized", "SOCIAL_WECHAT_CODE_EXPIRED");
  const account = cloud.accounts.linkedTo("wechat", grant.wechat);
  return account ? signedIn(cloud, account) : cloud.social.askForPhone(grant.wechat);
}

function readPhone(text: string): string {
  const read = readIdentifier(text);
  if (!("phone" in read)) throw new Refusal("bad_request", "INVALID_IDENTIFIER");
  return read.phone;
}
