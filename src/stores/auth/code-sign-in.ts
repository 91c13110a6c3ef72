import type { Region } from "#shared/cloud-protocol.ts";
import {
  AuthProxyError,
  initCodeLogin,
  initSignInOrUp,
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
    if (region === "CN" && error instanceof AuthProxyError && error.status === 404) {
      console.info("[auth] sign-in-or-up unavailable, fallback to code-login", error.status, error.reason);
      return send("code-login", identifier);
    }
    throw error;
  }
}

/** The cloud didn't answer whether it has sent the code of this flow, and only this one takes it. */
let unanswered: CodeFlow | undefined;

async function send(kind: CodeFlow["kind"], identifier: string) {
  const steps = kinds[kind];
  const isAgain = unanswered?.kind === kind && unanswered.identifier === identifier;
  const id = isAgain && unanswered ? unanswered.id : (await steps.start(identifier)).flow_id;
  const flow = { id, kind, identifier };
  unanswered = undefined;
  try {
    const { cooldown } = await runWithAuthChallenge({
      action: steps.sending,
      flow_id: id,
      operation: (pass) => steps.send(id, pass),
    });
    return { flow, cooldown: Math.max(0, Math.ceil(cooldown)) };
  } catch (error) {
    if (!(error instanceof AuthProxyError)) unanswered = flow;
    throw error;
  }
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
