import { filledText, oneOf, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../http/routes.ts";
import { changePassword, masked, readIdentifier } from "./accounts.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, signedDeviceBearer } from "./families.ts";
import type { Member } from "./families.ts";
import { channelsOf, opened } from "./flows.ts";
import type { Flow, FlowPurpose } from "./flows.ts";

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
      cloud.tokens.revoke(account.id);
      cloud.accounts.remove(account);
      return { ok: true };
    },
  ),

  // --- recovery address

  route("GET", "/api/vorn/v1/account/recovery-email", noBody, (_asked, { account }) => recoveryState(account)),
  route(
    "POST",
    "/api/vorn/v1/account/recovery-email/init",
    record({ action: oneOf("set", "remove") }),
    ({ body }, member) => {
      const { channels, ...flow } = steps.open(member, "recovery-email", { action: body.action });
      return { ...flow, action: body.action, identity_channels: channels };
    },
  ),
  route("POST", "/api/vorn/v1/account/recovery-email/identity/send-code", channelRequest, ({ body }, member) =>
    steps.choose(member, "recovery-email", body),
  ),
  route("POST", "/api/vorn/v1/account/recovery-email/identity/verify", proofRequest, ({ body }, member) =>
    steps.prove(member, "recovery-email", body),
  ),
  route(
    "POST",
    "/api/vorn/v1/account/recovery-email/target/send-code",
    record({ flow_id: flowId, candidate: filledText(320) }),
    ({ body }, { cloud, account }) => {
      const flow = cloud.flows.findProven(body.flow_id, "recovery-email", account);
      const candidate = readIdentifier(body.candidate);
      if (!("email" in candidate)) throw new Refusal("bad_request", "INVALID_IDENTIFIER");
      if (candidate.email === account.email) throw new Refusal("bad_request", "RECOVERY_EMAIL_SAME_AS_PRIMARY");
      flow.notes["candidate"] = candidate.email;
      return { ...cloud.flows.sendCode(flow, candidate.email), masked: masked(candidate.email) };
    },
  ),
  route(
    "POST",
    "/api/vorn/v1/account/recovery-email/verify-and-apply",
    record({ flow_id: flowId, code: optional(text(20)) }),
    ({ body }, { cloud, account }) => {
      const flow = cloud.flows.findProven(body.flow_id, "recovery-email", account);
      if (flow.notes["action"] === "remove") delete account.recoveryEmail;
      else {
        cloud.flows.prove(flow, body.code ?? "");
        account.recoveryEmail = flow.notes["candidate"] ?? "";
      }
      cloud.flows.close(flow);
      return { ok: true, ...recoveryState(account) };
    },
  ),
]);

function recoveryState({ recoveryEmail }: Member["account"]): Record<string, unknown> {
  return recoveryEmail ? { state: "verified", masked_email: masked(recoveryEmail) } : { state: "none" };
}
