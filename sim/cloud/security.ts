import { filledText, oneOf, optional, record, text } from "#shared/readers.ts";
import type { Reader } from "#shared/readers.ts";
import { noBody } from "../http/routes.ts";
import { changePassword, masked, readIdentifier } from "./accounts.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, signedDeviceBearer } from "./families.ts";
import type { Member } from "./families.ts";
import { channelsOf, opened } from "./flows.ts";
import type { Flow, FlowPurpose } from "./flows.ts";
import type { Account } from "./state.ts";

const flowId = text(100);
const channelRequest = record({ flow_id: flowId, channel_id: text(100) });
const proofRequest = record({ flow_id: flowId, code: text(200) });

/** The first three steps that every protected change shares: open, choose a channel, prove. */
const steps = {
  open: ({ cloud, account }: Member, purpose: FlowPurpose, notes: Flow["notes"] = {}) => {
    const channels = channelsOf(account).filter(({ type }) => type !== "recovery_email");
    if (channels.length === 0) throw new Refusal("bad_request", "NO_VERIFICATION_METHOD");
    return { ...opened(cloud.flows.open(purpose, { account, notes })), channels };
  },
  choose: ({ cloud, account }: Member, purpose: FlowPurpose, asked: { flow_id: string; channel_id: string }) =>
    cloud.flows.useChannel(cloud.flows.find(asked.flow_id, purpose, account), asked.channel_id),
  prove: ({ cloud, account }: Member, purpose: FlowPurpose, asked: { flow_id: string; code: string }) =>
    cloud.flows.prove(cloud.flows.find(asked.flow_id, purpose, account), asked.code),
};

const isKind = (kind: string | undefined): kind is "email" | "phone" => kind === "email" || kind === "phone";

function requireFree(cloud: Cloud, account: Account, candidate: string): void {
  const owner = cloud.accounts.find(candidate);
  if (owner && owner.id !== account.id) throw new Refusal("conflict", "IDENTIFIER_ALREADY_BOUND");
}

const targets: Target[] = [
  {
    purpose: "recovery-email",
    path: "/api/vorn/v1/account/recovery-email",
    begin: record({ action: oneOf("set", "remove") }),
    check: (candidate, _notes, account) => {
      if (!("email" in candidate)) throw new Refusal("bad_request", "INVALID_IDENTIFIER");
      if (candidate.email === account.email) throw new Refusal("bad_request", "RECOVERY_EMAIL_SAME_AS_PRIMARY");
      return candidate.email;
    },
    apply: ({ action, candidate = "" }, account) => {
      if (action === "remove") delete account.recoveryEmail;
      else account.recoveryEmail = candidate;
      return recoveryState(account);
    },
  },
  {
    purpose: "identifier",
    path: "/api/vorn/v1/account/identifier",
    begin: record({ kind: oneOf("phone", "email") }),
    check: (candidate, { kind }, account, cloud) => {
      const value = isKind(kind) ? (candidate as Partial<Account>)[kind] : undefined;
      if (!isKind(kind) || !value) throw new Refusal("bad_request", "INVALID_IDENTIFIER");
      if (account[kind] === value) throw new Refusal("bad_request", "SAME_AS_CURRENT");
      requireFree(cloud, account, value);
      return value;
    },
    apply: ({ kind, candidate = "" }, account, cloud) => {
      requireFree(cloud, account, candidate);
      if (isKind(kind)) account[kind] = candidate;
      delete account.announced;
      return { kind, masked: masked(candidate) };
    },
  },
];

export const security = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  ...(
    [
      { purpose: "change-password", path: "/api/vorn/v1/auth/change-password" },
      { purpose: "deregister", path: "/api/vorn/v1/account/deregister" },
    ] as const
  ).flatMap(({ purpose, path }) => [
    route("POST", `${path}/init`, noBody, (_asked, member) => steps.open(member, purpose)),
    route("POST", `${path}/send-code`, channelRequest, ({ body }, member) => steps.choose(member, purpose, body)),
    route("POST", `${path}/verify`, proofRequest, ({ body }, member) => steps.prove(member, purpose, body)),
  ]),

  route(
    "POST",
    "/api/vorn/v1/auth/change-password/apply",
    record({ flow_id: flowId, new_password: text(200) }),
    ({ body }, { cloud, account }) => {
      const flow = cloud.flows.findProven(body.flow_id, "change-password", account);
      changePassword(account, body.new_password);
      cloud.flows.close(flow);
      return { ok: true };
    },
  ),

  route(
    "POST",
    "/api/vorn/v1/account/deregister/confirm",
    record({ flow_id: flowId }),
    ({ body }, { cloud, account }) => {
      cloud.flows.findProven(body.flow_id, "deregister", account);
      if (cloud.devices.ownedBy(account).length) throw new Refusal("conflict", "DELETION_BLOCKED_BY_DEVICES");
      if (cloud.billing.renews(account)) throw new Refusal("conflict", "DELETION_BLOCKED_ACTIVE_SUBSCRIPTION");
      cloud.tokens.revoke(account.id);
      cloud.accounts.remove(account);
      return { ok: true };
    },
  ),

  // --- addresses that are proven before they count

  route("GET", "/api/vorn/v1/account/recovery-email", noBody, (_asked, { account }) => recoveryState(account)),
  ...targets.flatMap(({ purpose, path, begin, check, apply }) => [
    route("POST", `${path}/init`, begin, ({ body }, member) => {
      const { channels, ...flow } = steps.open(member, purpose, body);
      return { ...flow, ...body, identity_channels: channels };
    }),
    route("POST", `${path}/identity/send-code`, channelRequest, ({ body }, member) =>
      steps.choose(member, purpose, body),
    ),
    route("POST", `${path}/identity/verify`, proofRequest, ({ body }, member) => steps.prove(member, purpose, body)),
    route(
      "POST",
      `${path}/target/send-code`,
      record({ flow_id: flowId, candidate: filledText(320) }),
      ({ body }, { cloud, account }) => {
        const flow = cloud.flows.findProven(body.flow_id, purpose, account);
        const candidate = check(readIdentifier(body.candidate), flow.notes, account, cloud);
        flow.notes["candidate"] = candidate;
        return { ...cloud.flows.sendCode(flow, candidate), masked: masked(candidate) };
      },
    ),
    route(
      "POST",
      `${path}/verify-and-apply`,
      record({ flow_id: flowId, code: optional(text(20)) }),
      ({ body }, { cloud, account }) => {
        const flow = cloud.flows.findProven(body.flow_id, purpose, account);
        if (flow.notes["action"] !== "remove") cloud.flows.prove(flow, body.code ?? "");
        const applied = apply(flow.notes, account, cloud);
        cloud.flows.close(flow);
        return { ok: true, ...applied };
      },
    ),
  ]),
]);

type Known = ReturnType<typeof readIdentifier>;
type Target = {
  purpose: FlowPurpose;
  path: string;
  begin: Reader<Record<string, string>>;
  /** The one spelling of the new address, if it may be this one. */
  check: (candidate: Known, notes: Flow["notes"], account: Account, cloud: Cloud) => string;
  apply: (notes: Flow["notes"], account: Account, cloud: Cloud) => Record<string, unknown>;
};

function recoveryState({ recoveryEmail }: Member["account"]): Record<string, unknown> {
  return recoveryEmail ? { state: "verified", masked_email: masked(recoveryEmail) } : { state: "none" };
}
