import { AI_RESOURCE, AI_SCOPE, DEVICE_RESOURCE, DEVICE_SCOPE, type VornTokenBundle } from "#shared/cloud-protocol.ts";
import { filledText, finite, flag, list, optional, or, record, text } from "#shared/readers.ts";
import { wordOf, type Reader, type ReadBy } from "#shared/readers.ts";
import { qcapJSON } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError, standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { setAiBundle } from "./ai-access.ts";
import {
  asAuthProxyError,
  AuthProxyError,
  badAnswer,
  hasUnknownOutcome,
  isAuthChallengeRequiredError,
  isRateLimitedError,
  retryAfterSeconds,
} from "./auth-proxy-error.ts";
import { authProxyTimeoutSignal } from "./device-tokens.ts";
import { persistLoginBundle, readAiBundle, readVornBundle } from "./token-bundles.ts";

/** Shows the cloud that its user solved a challenge. */
export type ChallengePass = { challenge_id: string; challenge_pass: string };

const challenge = record({
  challenge_id: filledText(200),
  type: wordOf("slider", "totp"),
  /** A slider's picture with a gap, and the piece that fits into it; sizes in pixels. */
  width: optional(finite),
  height: optional(finite),
  piece: optional(finite),
  top: optional(finite),
  background: optional(text(1_000_000)),
  image: optional(text(1_000_000)),
});
export type AuthChallenge = ReadBy<typeof challenge>;

const solved = record({ challenge_pass: filledText(200), expires_in: or(finite, 0) });
const startedFlow = record({ flow_id: filledText(200), expires_in: or(finite, 0) });
const channel = record({ id: filledText(200), type: filledText(100), masked: or(text(400), "") });
const startedReset = record({ flow_id: filledText(200), expires_in: or(finite, 0), channels: or(list(channel), []) });
/** Seconds until the next code may be sent, and until this one ends; 0 where the cloud doesn't say. */
const sentCode = or(record({ cooldown: or(finite, 0), expires_in: or(finite, 0) }), { cooldown: 0, expires_in: 0 });
/** A plain yes says so, too. */
const confirmed = or(record({ ok: or(flag, true) }), { ok: true });
export type ResetChannel = ReadBy<typeof channel>;

const withChallengePass = (body: Record<string, unknown>, pass: ChallengePass | undefined) => ({ ...body, ...pass });

/** The cloud counts codes and steps itself, so none of them is taken twice. */
async function post(path: string, body: Record<string, unknown>): Promise<unknown> {
  const request = { body, signal: authProxyTimeoutSignal(), repeatable: true };
  try {
    return await qcapJSON("POST", `/api/vorn/v1/auth/${path}`, request);
  } catch (error) {
    throw asAuthProxyError(error);
  }
}

async function ask<Answer>(answer: Reader<Answer>, path: string, body: Record<string, unknown>): Promise<Answer> {
  const read = answer(await post(path, body));
  if (read === undefined) throw badAnswer("", `The answer of ${path} can't be read`);
  return read;
}

/** Stores the tokens of the answer as a new sign-in, unless the session changed meanwhile. */
async function signIn(path: string, body: Record<string, unknown>): Promise<VornTokenBundle> {
  const standing = standingNow();
  return persistLoginBundle(readVornBundle(await post(path, body)), standing);
}

// --- challenges and second factors

export const initAuthChallenge = (about: {
  action: string;
  identifier?: string;
  flow_id?: string;
}): Promise<AuthChallenge> => ask(challenge, "challenge/init", about);

export const verifyAuthChallenge = (answer: { challenge_id: string; x: number }): Promise<ReadBy<typeof solved>> =>
  ask(solved, "challenge/verify", answer);

export const verifyTotpChallenge = (
  answer: { code: string } & ({ step_up_id: string } | { challenge_id: string }),
): Promise<ReadBy<typeof solved>> => ask(solved, "challenge/verify", answer);

/** Ends a sign-in that waited for the second factor. */
export const completeStepUp = (stepUpId: string): Promise<VornTokenBundle> =>
  signIn("step-up/complete", { step_up_id: stepUpId });

// --- with a password

export async function loginWithAuthProxy(
  email: string,
  password: string,
  challenge?: ChallengePass,
): Promise<VornTokenBundle> {
  const credentials = { identifier: email, password };
  const bundle = await signIn(
    "login",
    withChallengePass({ ...credentials, resource: DEVICE_RESOURCE, scope: DEVICE_SCOPE }, challenge),
  );
  if (bundle.ai_cloud_token) return bundle;
  try {
    await loginAiCloudViaAuthProxy(email, password, challenge);
  } catch (error) {
    if (error instanceof SessionBoundaryError) throw error;
    console.warn("[loginAiCloud] secondary login failed (non-blocking):", error);
  }
  return bundle;
}

async function loginAiCloudViaAuthProxy(email: string, password: string, challenge?: ChallengePass): Promise<void> {
  const { check } = standingNow();
  const body = { identifier: email, password, resource: AI_RESOURCE, scope: AI_SCOPE };
  const bundle = readAiBundle(await post("login", withChallengePass(body, challenge)));
  check();
  setAiBundle(bundle);
}

// --- with a code

type SentCode = ReadBy<typeof sentCode>;
type StartedFlow = ReadBy<typeof startedFlow>;

type CodeStep = { flow_id: string; channel_id?: string };

/** The step that was to send a code and got no answer. */
let unanswered: CodeStep | undefined;

/** Whether the answer was lost that would have told that this flow's code is under way. */
export const mayHaveSentCode = (flowId: string): boolean => unanswered?.flow_id === flowId;

/** Has a code sent. Where the answer to that was lost, the pause that the cloud then asks for tells that it has gone. */
async function sendCode(path: string, step: CodeStep, challenge?: ChallengePass): Promise<SentCode> {
  try {
    const sent = await ask(sentCode, path, withChallengePass(step, challenge));
    unanswered = undefined;
    return sent;
  } catch (error) {
    const cooldown = isRateLimitedError(error) ? retryAfterSeconds(error) : 0;
    const refusal = error instanceof AuthProxyError ? error : undefined;
    const isAgain = mayHaveSentCode(step.flow_id) && unanswered?.channel_id === step.channel_id;
    if (cooldown && (refusal?.mayHaveRun || isAgain)) return { cooldown, expires_in: 0 };
    // That a challenge comes first says nothing about the code.
    if (!isAuthChallengeRequiredError(error)) unanswered = refusal ? undefined : step;
    throw error;
  }
}

export const initCodeLogin = (identifier: string): Promise<StartedFlow> =>
  ask(startedFlow, "code-login/init", { identifier });
export const sendCodeLogin = (flowId: string, challenge?: ChallengePass): Promise<SentCode> =>
  sendCode("code-login/send", { flow_id: flowId }, challenge);
export const verifyCodeLogin = (flowId: string, code: string, challenge?: ChallengePass): Promise<VornTokenBundle> =>
  signIn("code-login/verify", withChallengePass({ flow_id: flowId, code }, challenge));

/** Like a code sign-in; an unknown identifier gets an account. */
export const initSignInOrUp = (identifier: string): Promise<StartedFlow> =>
  ask(startedFlow, "sign-in-or-up/init", { identifier });
export const sendSignInOrUp = (flowId: string, challenge?: ChallengePass): Promise<SentCode> =>
  sendCode("sign-in-or-up/send", { flow_id: flowId }, challenge);
export const verifySignInOrUp = (
  flowId: string,
  code: string,
  password?: string,
  challenge?: ChallengePass,
): Promise<VornTokenBundle> =>
  signIn(
    "sign-in-or-up/verify",
    withChallengePass({ flow_id: flowId, code, ...(password && { password }) }, challenge),
  );

// --- forgotten password

export const initForgotPassword = (identifier: string): Promise<ReadBy<typeof startedReset>> =>
  ask(startedReset, "forgot-password/init", { identifier });
export const sendForgotPasswordCode = (
  flowId: string,
  channelId: string,
  challenge?: ChallengePass,
): Promise<SentCode> => sendCode("forgot-password/send-code", { flow_id: flowId, channel_id: channelId }, challenge);
export const verifyForgotPassword = (flowId: string, code: string, challenge?: ChallengePass): Promise<StartedFlow> =>
  ask(
    or(startedFlow, { flow_id: flowId, expires_in: 0 }),
    "forgot-password/verify",
    withChallengePass({ flow_id: flowId, code }, challenge),
  );

/** The new password whose answer was lost. */
let unansweredReset: { flow_id: string; new_password: string } | undefined;

export async function resetForgotPassword(flowId: string, newPassword: string): Promise<void> {
  const body = { flow_id: flowId, new_password: newPassword };
  try {
    const { ok } = await ask(confirmed, "forgot-password/reset", body);
    if (!ok) throw badAnswer("PASSWORD_RESET_NOT_CONFIRMED", "The cloud didn't confirm the new password");
  } catch (error) {
    // The flow ends with the new password. Whoever then finds it over has that password already.
    const isSame = unansweredReset?.flow_id === flowId && unansweredReset.new_password === newPassword;
    const isOver = error instanceof AuthProxyError && error.reason === "FLOW_INVALID";
    if (!isOver || !(isSame || error.mayHaveRun)) {
      if (hasUnknownOutcome(error)) unansweredReset = body;
      throw error;
    }
  }
  unansweredReset = undefined;
}

/** Ends the session in the cloud; the tokens here stay. Whoever has deleted them already names the refresh token. */
export async function logoutViaAuthProxy(refreshToken = tokenStorage.getRefreshToken()): Promise<void> {
  if (refreshToken) await post("logout", { refresh_token: refreshToken });
}
