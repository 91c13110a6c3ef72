import { filledText, finite, flag, from, list, or, record, text, type Reader, type ReadBy } from "#shared/readers.ts";
import { crossedSessionBoundary, type Standing, standingNow } from "#src/utils/session/index.ts";
import { AuthProxyError, badAnswer } from "../auth-proxy-error.ts";
import { vornAuthedQcapJSON } from "../gateway-calls.ts";
import { BegunAhead } from "./begun-ahead.ts";
import { classifyPasswordMethodFailure, passwordMethodRateLimitError } from "./password-method-failure.ts";

const PATH = "/api/vorn/v1/auth/change-password";

const channel = record({ id: filledText(200), type: or(text(100), ""), masked: or(text(400), "") });
const started = record({
  flowId: from("flow_id", filledText(200)),
  expiresIn: from("expires_in", or(finite, 0)),
  channels: or(list(channel), []),
});
/** Seconds until the next code may be sent, and until this one ends; 0 where the cloud doesn't say. */
const sent = or(record({ cooldown: or(finite, 0), expiresIn: from("expires_in", or(finite, 0)) }), {
  cooldown: 0,
  expiresIn: 0,
});
const verified = record({ flowId: from("flow_id", or(text(200), "")), expiresIn: from("expires_in", or(finite, 0)) });
const confirmed = record({ ok: flag });

/** A change that has begun, and the ways to prove whose account it is. */
export type PasswordChange = ReadBy<typeof started>;
export type VerifiedChange = ReadBy<typeof verified>;

type Begun = {
  standing: Standing;
  /** One request serves everyone who asks meanwhile. */
  pending?: Promise<PasswordChange>;
  rateLimit?: AuthProxyError;
};

let known: Begun | undefined;

/** What is known for this account in this region. */
function current(): Begun {
  if (!known || known.standing.isOver()) known = { standing: standingNow() };
  return known;
}

async function post<Answer>(step: string, body: Record<string, string>, answer: Reader<Answer>): Promise<Answer> {
  const read = answer(await vornAuthedQcapJSON("POST", `${PATH}/${step}`, { body }));
  if (!read) throw badAnswer("", `The answer of change-password/${step} can't be read`);
  return read;
}

export function initChangePassword(): Promise<PasswordChange> {
  const begun = current();
  if (begun.rateLimit && (begun.rateLimit.retryAt ?? 0) > Date.now()) return Promise.reject(begun.rateLimit);
  delete begun.rateLimit;
  begun.pending ??= start(begun).finally(() => delete begun.pending);
  return begun.pending;
}

async function start(begun: Begun): Promise<PasswordChange> {
  try {
    const change = await post("init", {}, started);
    begun.standing.check();
    return change;
  } catch (error) {
    const failure = classifyPasswordMethodFailure(error);
    // A session that was found dead is shown as such; one that gave way to another isn't this user's business.
    const hasEnded = begun.standing.isOver() && !crossedSessionBoundary(begun.standing);
    if (failure.kind === "auth-required" && hasEnded) throw error;
    begun.standing.check();
    if (failure.kind !== "rate-limited") throw error;
    begun.rateLimit = passwordMethodRateLimitError(failure.retryAt, error);
    throw begun.rateLimit;
  }
}

const ahead = new BegunAhead(initChangePassword);
export const prefetchChangePassword = (): Promise<PasswordChange> => ahead.begin();
export const takePrefetchedChangePassword = (): Promise<PasswordChange> => ahead.take();

export const sendChangePasswordCode = (flowId: string, channelId: string): Promise<ReadBy<typeof sent>> =>
  post("send-code", { flow_id: flowId, channel_id: channelId }, sent);

/** The change goes on as it was begun, also where the answer doesn't name it. */
export async function verifyChangePassword(flowId: string, code: string): Promise<VerifiedChange> {
  const answer = await post("verify", { flow_id: flowId, code }, verified);
  return { ...answer, flowId: answer.flowId || flowId };
}

export async function applyChangedPassword(flowId: string, newPassword: string): Promise<void> {
  const answer = await vornAuthedQcapJSON("POST", `${PATH}/apply`, {
    body: { flow_id: flowId, new_password: newPassword },
  });
  if (!confirmed(answer)?.ok) {
    throw badAnswer("PASSWORD_CHANGE_NOT_CONFIRMED", "password change apply did not return ok=true");
  }
}

/** Proves with the current password whose account it is. */
export async function verifyPassword(password: string): Promise<VerifiedChange> {
  const { flowId, channels } = await initChangePassword();
  const found = channels.find(({ id, type }) => type === "password" || id === "ch_password");
  if (!found) {
    throw new AuthProxyError(400, {
      code: "bad_request",
      reason: "NO_VERIFICATION_METHOD",
      message: "current-password verification channel unavailable",
    });
  }
  await sendChangePasswordCode(flowId, found.id);
  return verifyChangePassword(flowId, password);
}
