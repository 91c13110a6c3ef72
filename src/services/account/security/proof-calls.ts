import { filledText, finite, flag, from, list, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { badAnswer } from "../auth-proxy-error.ts";
import { vornAuthedQcapJSON } from "../gateway-calls.ts";
import { BegunAhead } from "./begun-ahead.ts";
import {
  applyChangedPassword,
  prefetchChangePassword,
  sendChangePasswordCode,
  takePrefetchedChangePassword,
  verifyChangePassword,
} from "./change-password.ts";

const identityChannel = record({
  id: filledText(200),
  type: or(filledText(100), "unknown"),
  /** The address as the cloud shows it. */
  masked: optional(text(400)),
});
/** A way in which users prove whose account it is. */
export type IdentityChannel = ReadBy<typeof identityChannel>;

const seconds = or(finite, 0);
const begun = record({
  flowId: from("flow_id", filledText(200)),
  expiresIn: from("expires_in", seconds),
  channels: or(list(identityChannel, 20), []),
  identityChannels: from("identity_channels", or(list(identityChannel, 20), [])),
});
const sent = record({ cooldown: seconds, expiresIn: from("expires_in", seconds), masked: optional(filledText(400)) });
/** Seconds until the next code may be sent and until this one ends, and where it went; 0 where the cloud doesn't say. */
export type SentCode = ReadBy<typeof sent>;
export const readSentCode = (answer: unknown): SentCode => sent(answer) ?? { cooldown: 0, expiresIn: 0 };

const verified = record({ flowId: from("flow_id", or(text(200), "")), expiresIn: from("expires_in", seconds) });
const applied = record({ ok: or(flag, false), usableAt: optional(filledText(64), "usable_at") });

export type BegunProof = { flowId: string; expiresIn: number; channels: IdentityChannel[] };

/** The steps that every protected change begins with. `verify` takes the code that was sent, or the password. */
export type ProofCalls = {
  begin: () => Promise<BegunProof>;
  sendCode: (flowId: string, channelId: string) => Promise<SentCode>;
  verify: (flowId: string, secret: string) => Promise<{ flowId: string; expiresIn: number }>;
};

/** The steps of a change whose new address has to be proven, too. */
export type AddressCalls = ProofCalls & {
  sendTargetCode: (flowId: string, candidate: string) => Promise<SentCode>;
  /** Without a code where nothing new has to be proven. Answers from when on a new address counts, if not at once. */
  apply: (flowId: string, code?: string) => Promise<string | undefined>;
};

const post = (path: string, body: Record<string, unknown>) => vornAuthedQcapJSON("POST", path, { body });

function proofCalls(path: string, body: Record<string, string>, identity: string): ProofCalls {
  return {
    begin: async () => {
      const answer = begun(await post(`${path}/init`, body));
      if (!answer) throw badAnswer("", `The answer of ${path}/init can't be read`);
      const { flowId, expiresIn, channels, identityChannels } = answer;
      return { flowId, expiresIn, channels: [...identityChannels, ...channels] };
    },
    sendCode: async (flowId, channelId) =>
      readSentCode(await post(`${path}${identity}/send-code`, { flow_id: flowId, channel_id: channelId })),
    verify: async (flowId, code) => {
      const answer = verified(await post(`${path}${identity}/verify`, { flow_id: flowId, code }));
      return { flowId: answer?.flowId || flowId, expiresIn: answer?.expiresIn ?? 0 };
    },
  };
}

const addressCalls = (path: string, body: Record<string, string>): AddressCalls => ({
  ...proofCalls(path, body, "/identity"),
  sendTargetCode: async (flowId, candidate) =>
    readSentCode(await post(`${path}/target/send-code`, { flow_id: flowId, candidate })),
  apply: async (flowId, code) => {
    const answer = applied(await post(`${path}/verify-and-apply`, { flow_id: flowId, ...(code && { code }) }));
    if (!answer?.ok) throw badAnswer("CHANGE_NOT_CONFIRMED", "the change was not confirmed with ok=true");
    return answer.usableAt;
  },
});

const account = "/api/vorn/v1/account";

type IdentifierKind = "phone" | "email";
const identifiers = {
  phone: addressCalls(`${account}/identifier`, { kind: "phone" }),
  email: addressCalls(`${account}/identifier`, { kind: "email" }),
};
const identifiersAhead = {
  phone: new BegunAhead(identifiers.phone.begin),
  email: new BegunAhead(identifiers.email.begin),
};
export const identifierCalls = (kind: IdentifierKind): AddressCalls => ({
  ...identifiers[kind],
  begin: () => identifiersAhead[kind].take(),
});
export const recoveryEmailCalls = (action: "set" | "remove"): AddressCalls =>
  addressCalls(`${account}/recovery-email`, { action });
export const deregisterCalls = proofCalls(`${account}/deregister`, {}, "");
export const passwordCalls: ProofCalls & { apply: typeof applyChangedPassword } = {
  begin: takePrefetchedChangePassword,
  sendCode: sendChangePasswordCode,
  verify: verifyChangePassword,
  apply: applyChangedPassword,
};

/** Begins a change before its page opens. */
export const prefetchAccountSecurityMethod = (change: IdentifierKind | "password"): Promise<unknown> =>
  change === "password" ? prefetchChangePassword() : identifiersAhead[change].begin();

// --- recovery address

const recoveryEmail = record({
  state: or(text(100), ""),
  maskedEmail: optional(filledText(400), "masked_email"),
  /** From when on it counts. */
  usableAt: optional(filledText(64), "usable_at"),
});
export type RecoveryEmailStatus = ReadBy<typeof recoveryEmail>;

/** Fails where nobody can tell, so that no screen claims that there is none. */
export async function getRecoveryEmailStatus(): Promise<RecoveryEmailStatus> {
  const status = recoveryEmail(await vornAuthedQcapJSON("GET", `${account}/recovery-email`));
  if (!status) throw badAnswer("", "The state of the recovery e-mail can't be read");
  return status;
}
