import {
  AI_RESOURCE,
  AI_SCOPE,
  DEVICE_RESOURCE,
  DEVICE_SCOPE,
  HANDSHAKE_PATH,
  RENEW_PATH,
} from "#shared/cloud-protocol.ts";
import { anything, filledText, finite, oneOf, optional, record, text } from "#shared/readers.ts";
import { changePassword, isPassword, readIdentifier, requireGoodPassword } from "./accounts.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { anyone, family, signed } from "./families.ts";
import { channelsOf, opened } from "./flows.ts";
import type { FlowPurpose } from "./flows.ts";
import type { Account } from "./state.ts";

const access = { resource: oneOf(DEVICE_RESOURCE, AI_RESOURCE), scope: oneOf(DEVICE_SCOPE, AI_SCOPE) };
/** No service gives rights that are another one's. */
function requireFitting({ resource, scope }: { resource: string; scope: string }): void {
  if (scope !== (resource === AI_RESOURCE ? AI_SCOPE : DEVICE_SCOPE)) throw new Refusal("bad_request", "INVALID_SCOPE");
}
const pass = { challenge_id: optional(text(100)), challenge_pass: optional(text(100)) };
const handshake = record({ client_pubkey: text(200), client: optional(anything) });
const codeRequest = record({ flow_id: text(100), ...pass });
const codeAnswer = record({ flow_id: text(100), code: text(100), password: optional(text(200)), ...pass });

const codeSignIns = [
  { purpose: "code-login", action: "code_login" },
  { purpose: "sign-in-or-up", action: "sign_in_or_up_code" },
] as const;

export const handshakes = family(anyone, gatewayEnvelope, (route) => [
  route("POST", HANDSHAKE_PATH, handshake, ({ body }, { cloud }) =>
    cloud.signing.open(body.client_pubkey, cloud.now()),
  ),
]);

export const signIn = family(signed, gatewayEnvelope, (route) => [
  route("POST", RENEW_PATH, handshake, ({ body }, { cloud, signedBy }) =>
    cloud.signing.open(body.client_pubkey, cloud.now(), signedBy),
  ),

  route(
    "POST",
    "/api/vorn/v1/auth/login",
    record({ identifier: text(320), password: text(200), ...access, ...pass }),
    ({ body }, { cloud }) => {
      requireFitting(body);
      const account = cloud.accounts.find(body.identifier);
      // The slider guards the password against guessing; an authenticator's code adds to a right password.
      if (account?.challenge === "slider") cloud.challenges.demand(account, "password_login", body);
      if (!account || !isPassword(account, body.password)) throw new Refusal("unauthorized", "AUTH_TOKEN_INVALID");
      cloud.challenges.demand(account, "password_login", body);
      return signedIn(cloud, account, body.resource);
    },
  ),

  route("POST", "/api/vorn/v1/auth/refresh", record({ refresh_token: text(200), ...access }), ({ body }, { cloud }) => {
    requireFitting(body);
    const { session, owner } = cloud.tokens.redeem(body.refresh_token, body.resource);
    return bundle(cloud, cloud.accounts.byId(owner), session, body.resource);
  }),

  // --- human checks

  route(
    "POST",
    "/api/vorn/v1/auth/challenge/init",
    record({ action: text(100), identifier: optional(text(320)), flow_id: optional(text(100)) }),
    ({ body }, { cloud }) =>
      cloud.challenges.open(
        body.identifier ? cloud.accounts.find(body.identifier) : cloud.flows.accountOf(body.flow_id),
      ),
  ),
  route(
    "POST",
    "/api/vorn/v1/auth/challenge/verify",
    record({
      challenge_id: optional(text(100)),
      step_up_id: optional(text(100)),
      x: optional(finite),
      code: optional(text(20)),
    }),
    ({ body }, { cloud }) => cloud.challenges.solve(body.step_up_id ?? body.challenge_id ?? "", body),
  ),
  route("POST", "/api/vorn/v1/auth/step-up/complete", record({ step_up_id: text(100) }), ({ body }, { cloud }) =>
    signedIn(cloud, cloud.challenges.completeStepUp(body.step_up_id)),
  ),

  // --- one-time codes

  ...codeSignIns.flatMap(({ purpose, action }) => [
    route(
      "POST",
      `/api/vorn/v1/auth/${purpose}/init`,
      record({ identifier: filledText(320) }),
      ({ body }, { cloud }) => {
        offered(cloud, purpose);
        const account = cloud.accounts.find(body.identifier);
        if (!account && purpose === "code-login") throw new Refusal("not_found", "ACCOUNT_NOT_FOUND");
        const contact = Object.values(readIdentifier(body.identifier))[0] ?? "";
        return opened(cloud.flows.open(purpose, { identifier: contact, ...(account && { account }) }));
      },
    ),
    route("POST", `/api/vorn/v1/auth/${purpose}/send`, codeRequest, ({ body }, { cloud }) => {
      offered(cloud, purpose);
      const flow = cloud.flows.find(body.flow_id, purpose);
      cloud.challenges.demand(flow.account, `send_${action}`, body);
      return cloud.flows.sendCode(flow, flow.identifier ?? "");
    }),
    route("POST", `/api/vorn/v1/auth/${purpose}/verify`, codeAnswer, ({ body }, { cloud }) => {
      offered(cloud, purpose);
      const flow = cloud.flows.find(body.flow_id, purpose);
      cloud.challenges.demand(flow.account, `verify_${action}`, body);
      // Another flow may have created the account meanwhile.
      const known = cloud.accounts.find(flow.identifier ?? "");
      if (!known && body.password) requireGoodPassword(body.password);
      cloud.flows.prove(flow, body.code);
      cloud.flows.close(flow);
      const { password } = body;
      const seed = { identifier: flow.identifier ?? "", ...(password && { password }) };
      return signedIn(cloud, known ?? cloud.accounts.create(seed));
    }),
  ]),

  // --- forgotten password

  route(
    "POST",
    "/api/vorn/v1/auth/forgot-password/init",
    record({ identifier: filledText(320) }),
    ({ body }, { cloud }) => {
      const account = cloud.accounts.find(body.identifier);
      if (!account) throw new Refusal("bad_request", "INVALID_IDENTIFIER");
      const channels = channelsOf(account).filter(({ type }) => type !== "password");
      return { ...opened(cloud.flows.open("forgot-password", { account })), channels };
    },
  ),
  route(
    "POST",
    "/api/vorn/v1/auth/forgot-password/send-code",
    record({ flow_id: text(100), channel_id: text(100), ...pass }),
    ({ body }, { cloud }) => {
      const flow = cloud.flows.find(body.flow_id, "forgot-password");
      if (body.channel_id === "ch_password") throw new Refusal("bad_request", "INVALID_CHANNEL");
      cloud.challenges.demand(flow.account, "forgot_password_send_code", body);
      return cloud.flows.useChannel(flow, body.channel_id);
    },
  ),
  route("POST", "/api/vorn/v1/auth/forgot-password/verify", codeAnswer, ({ body }, { cloud }) => {
    const flow = cloud.flows.find(body.flow_id, "forgot-password");
    cloud.challenges.demand(flow.account, "forgot_password_verify_code", body);
    return cloud.flows.prove(flow, body.code);
  }),
  route(
    "POST",
    "/api/vorn/v1/auth/forgot-password/reset",
    record({ flow_id: text(100), new_password: text(200) }),
    ({ body }, { cloud }) => {
      const flow = cloud.flows.findProven(body.flow_id, "forgot-password");
      if (!flow.account) throw new Refusal("bad_request", "FLOW_INVALID");
      changePassword(flow.account, body.new_password);
      cloud.flows.close(flow);
      cloud.tokens.revoke(flow.account.id);
      return { ok: true };
    },
  ),

  route("POST", "/api/vorn/v1/auth/logout", record({ refresh_token: text(200) }), ({ body }, { cloud }) => {
    const { session, owner } = cloud.tokens.redeem(body.refresh_token, DEVICE_RESOURCE);
    cloud.tokens.revoke(owner, (id) => id === session);
    return { ok: true };
  }),
]);

/** Starts a session for the account and hands out its tokens. */
export function signedIn(cloud: Cloud, account: Account, resource: string = DEVICE_RESOURCE): unknown {
  return bundle(cloud, account, cloud.tokens.startSession(account), resource);
}

function bundle(cloud: Cloud, account: Account | undefined, session: string, resource: string): unknown {
  if (!account || account.deactivated) throw new Refusal("unauthorized", "ACCOUNT_DEACTIVATED");
  return resource === AI_RESOURCE
    ? cloud.tokens.aiBundle(account, session)
    : cloud.tokens.deviceBundle(account, session);
}

function offered(cloud: Cloud, purpose: FlowPurpose): void {
  if (purpose === "sign-in-or-up" && cloud.noSignInOrUp) throw new Refusal("not_found", "NOT_FOUND");
}
