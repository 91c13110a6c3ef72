import { numeric, flag, openRecord, optional, or, type ReadBy, text } from "#shared/readers.ts";
import { imChannel } from "#src/utils/im-channel/channel.ts";
import type { LocalServerCore } from "../core.ts";
import { authProviders } from "./auth-providers.ts";
import { call, domain, path, withQuery } from "../device-call.ts";

/** It installs a program before it answers. */
const ACTION_MS = 60_000;
/** It asks how the way from outside stands. */
const STATUS_MS = 15_000;
const WHATSAPP = "/api/v1/channel/whatsapp-cloud/onboarding";
const maybe = optional(text(4096));

/** How an authorization stands. The device's own words about a failure aren't read. */
const cliAuthResult = openRecord({
  status: or(text(64), ""),
  attempt_id: maybe,
  prepare_step: maybe,
  error_code: maybe,
  error_class: maybe,
  error_retry: maybe,
  error_reference_id: maybe,
  verification_url: optional(text(8192)),
  /** Seconds after which the device has something new to tell. */
  interval: optional(numeric),
  channel: optional(imChannel),
});
export type CLIAuthResult = ReadBy<typeof cliAuthResult>;

type Token = { client_id: string; sequence: number };
/** The attempt that is meant; the device leaves any other alone. */
export type ExpectedAttempt = { attemptId: string; appId?: string };
const expecting = (expected: ExpectedAttempt | undefined) =>
  expected && {
    headers: {
      "X-Feishu-Expected-Attempt-ID": expected.attemptId,
      ...(expected.appId && { "X-Feishu-Expected-App-ID": expected.appId }),
    },
  };

const whatsAppStatus = openRecord({
  channel: imChannel,
  tunnel_ready: flag,
  requires_tunnel_grant: flag,
  webhook_verified: flag,
  paired_owner: flag,
  phone_number: text(64),
  callback_url: maybe,
  verify_token: optional(text(256)),
});
export type WhatsAppCloudOnboardingStatus = ReadBy<typeof whatsAppStatus>;

export type WhatsAppRequest = {
  agent_id: string;
  channel_id?: number;
  name?: string;
  phone_number_id?: string;
  access_token?: string;
  app_secret?: string;
  coordinated_tunnel?: true;
  tunnel_grant?: unknown;
};

/** Only the device's own address for this channel may be carried to Meta. */
function parseWhatsAppCloudStatus(agentId: string, channelId: number | undefined) {
  return (value: unknown): WhatsAppCloudOnboardingStatus | undefined => {
    const told = whatsAppStatus(value);
    if (told?.channel.kind !== "whatsapp_cloud" || told.channel.agent_id !== agentId) return undefined;
    if (channelId !== undefined && told.channel.id !== channelId) return undefined;
    if (told.tunnel_ready && !(told.callback_url && told.verify_token)) return undefined;
    const url = told.callback_url ? URL.parse(told.callback_url) : undefined;
    const isOwn =
      url === undefined ||
      (url?.protocol === "https:" &&
        !(url.username || url.password || url.search || url.hash) &&
        url.pathname === `/api/v1/channel/whatsapp-cloud/webhook/${told.channel.id}`);
    return isOwn ? told : undefined;
  };
}

const auth = (kind: string, id: number, action: string) => path`/api/v1/channel/${id}/${kind}/cli-auth/${action}`;
const told = { reads: cliAuthResult, timeoutMs: ACTION_MS };
const malformed = { unreadable: "malformed WhatsApp status" };

/** What an agent may read at a messenger, and WhatsApp, which reaches the device from outside. */
export const createDataAccessDomain = (core: LocalServerCore) =>
  domain({
    getUnifiedAuthProviders: (agentId: string) =>
      call("GET", withQuery("/api/v1/authgrant/providers", { agent_id: agentId }), { reads: authProviders }),
    startCLIAuth: (kind: string, id: number, token: Token) =>
      call("POST", auth(kind, id, "start"), { ...told, body: { attempt_token: token } }),
    retryCLIAuth: (kind: string, id: number, token: Token, expected?: ExpectedAttempt) =>
      call("POST", auth(kind, id, "retry"), {
        ...told,
        // Without the attempt that is meant, Feishu's is only asked to go on.
        ...((kind !== "feishu" || expected) && { body: { attempt_token: token }, ...expecting(expected) }),
      }),
    /** Ends this attempt and all before it. */
    pauseCLIAuth: (kind: string, id: number, through: Token, expected?: ExpectedAttempt) =>
      call("POST", auth(kind, id, "pause"), {
        ...told,
        body: { cancel_through_attempt_token: through },
        ...expecting(expected),
      }),
    /** What the device knows. */
    getCLIAuthStatus: (kind: string, id: number) => call("GET", auth(kind, id, "status"), told),
    /** The device asks the messenger. */
    checkCLIAuth: (kind: string, id: number) => call("POST", auth(kind, id, "check"), told),
    startWhatsAppCloudOnboarding: (request: WhatsAppRequest) =>
      call("POST", `${WHATSAPP}/start`, {
        ...malformed,
        body: request,
        timeoutMs: ACTION_MS,
        reads: parseWhatsAppCloudStatus(request.agent_id, request.channel_id),
      }),
    getWhatsAppCloudOnboardingStatus: (agentId: string, channelId: number) =>
      call("GET", withQuery(`${WHATSAPP}/status`, { agent_id: agentId, channel_id: channelId }), {
        ...malformed,
        timeoutMs: STATUS_MS,
        reads: parseWhatsAppCloudStatus(agentId, channelId),
      }),
  })(core);
