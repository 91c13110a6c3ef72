import { BoundedMap } from "#shared/bounded-map.ts";
import { anything, list } from "#shared/readers.ts";
import {
  channelSummary,
  type ChannelSummary,
  channelTest,
  conversationEvent,
  imChannel,
  withTextIds,
} from "#src/utils/im-channel/channel.ts";
import {
  type ChannelCancelOutcome,
  onboardingPoll,
  onboardingStart,
  parseChannelCancelOutcome,
} from "#src/utils/im-channel/onboarding.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type DeviceCall, domain, path, run, withQuery } from "../device-call.ts";
import { CloudForwardAuthError } from "../errors.ts";
import { keyed } from "./keyed.ts";
import { cloudAuthorization } from "../auth/cloud-forward-token.ts";

const KEPT_MS = 10_000;
/** The device asks the messenger, which takes its time. */
const TEST_MS = 30_000;
const FORWARDED_MS = 20_000;

// By device token, because an answer belongs to the session in which it was got.
const summaries = new BoundedMap<string, { at: number; summary: Promise<ChannelSummary> }>(32);

/** For whom a channel is set up, and what has to be true of it still. */
export type OnboardingRequest = {
  agent_id: string;
  /** Tells Lark from Feishu. */
  domain?: string;
  /** The channel that gets a new key. */
  channel_id?: number;
  expected_absent?: boolean;
  expected_revision?: number;
  expected_updated_at?: number;
  /** The chat in which it is set up. */
  reservation_id?: string;
  bot_token?: string;
  app_token?: string;
};

const CHANNELS = "/api/v1/channel";
const channel = { reads: imChannel, unreadable: "unexpected messenger channel" };

const calls = domain({
  getChannelSummary: (agentId?: string) =>
    call("GET", withQuery(`${CHANNELS}/summary`, { agent_id: agentId }), { reads: channelSummary }),
  /** Of one agent, or of all. */
  listChannels: (agentId?: string) =>
    call("GET", withQuery(`${CHANNELS}/channels`, { agent_id: agentId }), {
      reads: list(imChannel),
      unreadable: "Invalid IM channel list",
    }),
  /** What was said there lately, the newest first. */
  listChannelEvents: (id: number) =>
    call("GET", withQuery(path`/api/v1/channel/${id}/events`, { limit: 200 }), {
      reads: list((row) => conversationEvent(withTextIds(row))),
    }),
  /** With the number of a configuration, the device also connects that one again. */
  testChannel: (id: number, reconnectRevision?: number) =>
    call("POST", path`/api/v1/channel/${id}/test`, {
      body: reconnectRevision === undefined ? {} : { reconnect_revision: reconnectRevision },
      timeoutMs: TEST_MS,
      reads: channelTest,
    }),
  toggleChannel: (id: number, enabled: boolean) =>
    call("POST", path`/api/v1/channel/${id}/toggle`, { body: { enabled }, ...channel }),
  /** The device begins to wait for a phone. */
  startChannelOnboarding: (kind: string, request: OnboardingRequest) =>
    call("POST", path`/api/v1/channel/${kind}/onboarding/start`, {
      ...keyed(),
      body: request,
      reads: onboardingStart,
      unreadable: "invalid channel onboarding response",
    }),
  pollChannelOnboarding: (kind: string, sessionId: string) =>
    call("POST", path`/api/v1/channel/${kind}/onboarding/poll`, {
      body: { session_id: sessionId },
      reads: onboardingPoll,
    }),
  cancelChannelOnboarding: (kind: string, sessionId: string) =>
    call("POST", path`/api/v1/channel/${kind}/onboarding/cancel`, {
      body: { session_id: sessionId },
      reads: (answer): { receipt: ChannelCancelOutcome | undefined } => ({
        receipt: parseChannelCancelOutcome(kind, answer),
      }),
    }),
  sendFeishuMessage: (id: number, body: { text: string }) =>
    call("POST", path`/api/v1/channel/${id}/feishu/send`, { ...keyed(), body }),
});

/** A call for which the device asks the cloud in the user's name. The token is renewed once when the cloud refuses it. */
async function forwarded<T>(core: LocalServerCore, described: DeviceCall<T>): Promise<T> {
  const attempt = async (isRenewed: boolean) => {
    await core.ensureAuth();
    const headers = cloudAuthorization(await core.getCloudForwardAuthToken(isRenewed, "vorn"));
    return run(core, { timeoutMs: FORWARDED_MS, ...described, headers });
  };
  try {
    return await attempt(false);
  } catch (error) {
    if (error instanceof CloudForwardAuthError) return attempt(true);
    throw error;
  }
}

/** How agents are reached from other messengers. */
export function createChannelsDomain(core: LocalServerCore) {
  const { getChannelSummary, ...others } = calls(core);
  return {
    ...others,
    /** What came of it says `parseDisconnectResult`. The cloud has to let go of a hosted one first. */
    deleteChannel: (id: number, { hosted = false }: { hosted?: boolean } = {}): Promise<unknown> => {
      const described = call("DELETE", path`/api/v1/channel/${id}`, { reads: (answer) => anything(answer) ?? {} });
      return hosted ? forwarded(core, described) : run(core, described);
    },
    getChannelSummary: async (
      agentId?: string,
      { allowCache }: { allowCache?: boolean } = {},
    ): Promise<ChannelSummary> => {
      await core.ensureAuth();
      const key = JSON.stringify([core.getAuthToken(), agentId]);
      const known = summaries.get(key);
      if (allowCache && known && Date.now() - known.at < KEPT_MS) return known.summary;
      const summary = getChannelSummary(agentId);
      const entry = { at: Date.now(), summary };
      summaries.set(key, entry);
      // A newer reading stays.
      summary.catch(() => summaries.get(key) === entry && summaries.delete(key));
      return summary;
    },
  };
}
