import { factsOf, type Region } from "#shared/regions.ts";
import {
  AuthProxyError,
  initCodeLogin,
  initSignInOrUp,
  mayHaveSentCode,
  sendCodeLogin,
  sendSignInOrUp,
  verifyCodeLogin,
  verifySignInOrUp,
} from "#src/services/account/index.ts";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import { runWithAuthChallenge } from "./challenge.ts";
import type { CodeFlow } from "./code-under-way.ts";

const kinds = {
  "sign-in-or-up": {
    start: initSignInOrUp,
    send: sendSignInOrUp,
    sending: "send_sign_in_or_up_code",
    verify: (flow: string, code: string, pass?: Parameters<typeof verifySignInOrUp>[3]) =>
      verifySignInOrUp(flow, code, undefined, pass),
    verifying: "verify_sign_in_or_up_code",
  },
  "code-login": {
    start: initCodeLogin,
    send: sendCodeLogin,
    sending: "send_code_login",
    verify: verifyCodeLogin,
    verifying: "verify_code_login",
  },
};

/**
 * Sends a code to the normalised identifier. Every code gets a flow of its own, so neither an old one's end nor its
 * wrong guesses stand in the way.
 */
export async function sendSignInCode(
  identifier: string,
  region: Region,
): Promise<{ flow: CodeFlow; cooldown: number }> {
  try {
    return await send("sign-in-or-up", identifier);
  } catch (error) {
    if (isTerminalCodeFlowError(error)) {
      // A flow that ends as soon as it began belongs to a signing session that the cloud has given up.
      resetQcapSession();
      return send("sign-in-or-up", identifier);
    }
    // Some clouds of the phone region can't open accounts by code, only sign in to them.
    if (factsOf(region).signsInWith === "phone" && error instanceof AuthProxyError && error.status === 404) {
      console.info("[auth] sign-in-or-up unavailable, fallback to code-login", error.status, error.reason);
      return send("code-login", identifier);
    }
    throw error;
  }
}

let newest: CodeFlow | undefined;

/** A code that may be under way is good for its own flow only, so that one goes on. */
async function flowFor(kind: CodeFlow["kind"], identifier: string): Promise<CodeFlow> {
  if (newest?.kind === kind && newest.identifier === identifier && mayHaveSentCode(newest.id)) return newest;
  const { flow_id: id } = await kinds[kind].start(identifier);
  return (newest = { id, kind, identifier });
}

async function send(kind: CodeFlow["kind"], identifier: string) {
  const steps = kinds[kind];
  const flow = await flowFor(kind, identifier);
  const { cooldown } = await runWithAuthChallenge({
    action: steps.sending,
    flow_id: flow.id,
    operation: (pass) => steps.send(flow.id, pass),
  });
  return { flow, cooldown: Math.max(0, Math.ceil(cooldown)) };
}

export async function verifySignInCode({ id, kind }: CodeFlow, code: string): Promise<void> {
  const steps = kinds[kind];
  await runWithAuthChallenge({
    action: steps.verifying,
    flow_id: id,
    operation: (pass) => steps.verify(id, code, pass),
  });
}

/** The flow takes no further code; a new one has to be sent. */
export const isTerminalCodeFlowError = (error: unknown): boolean =>
  error instanceof AuthProxyError && ["FLOW_EXPIRED", "FLOW_INVALID", "FLOW_LOCKED"].includes(error.reason);
