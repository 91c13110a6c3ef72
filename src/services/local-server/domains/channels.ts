import { BoundedMap } from "#shared/bounded-map.ts";
import {
  anything,
  numeric,
  flag,
  list,
  listOrNull,
  matching,
  openRecord,
  optional,
  or,
  text,
} from "#shared/readers.ts";
import {
  channelSummary,
  type ChannelSummary,
  channelTest,
  conversationEvent,
  type IMChannel,
  imChannel,
  withTextIds,
} from "#src/utils/im-channel/channel.ts";
import {
  type ChannelCancelOutcome,
  onboardingPoll,
  onboardingStart,
  parseChannelCancelOutcome,
} from "#src/utils/im-channel/onboarding.ts";
import { readDocumentTitles } from "#src/utils/im-channel/document-titles.ts";
import { slackManualManifestFromResponse } from "#src/utils/im-channel/keys/slack-manifest.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import type { LocalServerCore } from "../core.ts";
import { call, domain, path, run, withQuery } from "../device-call.ts";
import { LocalServerError } from "../errors.ts";
import { httpStatusOf } from "../missing-route.ts";
import { forwarded } from "./forwarded.ts";
import { keyed } from "./keyed.ts";

const KEPT_MS = 10_000;
const CHANNEL_NOT_FOUND = 95001;
/** The device asks the messenger, which takes its time. */
const TEST_MS = 30_000;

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

/** Keys as the user has typed them, and what has to be true of the channel still. */
export type TypedChannel = Record<string, unknown> & { agent_id: string };
/** Which channel, in which state of it. */
export type ChannelIdentity = { expected_channel_id: number; expected_revision: number; expected_app_id: string };

const maybe = optional(text(4096));
const pairingStart = openRecord({ instruction_key: maybe, platform_name: maybe });
const pairingEnd = openRecord({ paired_owner: or(flag, false), channel: optional(imChannel) });
const reservation = openRecord({
  reservation_id: matching(/^\S(?:.*\S)?$/, 512),
  /** Seconds since 1970. */
  expires_at: optional(numeric),
});

const RESERVATION = "/api/v1/channel/chat-reservation";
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
      reads: listOrNull((row) => conversationEvent(withTextIds(row))),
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
  /** Takes keys that the user has typed in. They leave with this request and are kept nowhere. */
  upsertWecomChannel: (request: TypedChannel) =>
    call("PUT", `${CHANNELS}/wecom`, { ...keyed(), body: request, ...channel }),
  upsertDingtalkChannel: (request: TypedChannel) =>
    call("PUT", `${CHANNELS}/dingtalk`, { ...keyed(), body: request, ...channel }),
  startChannelPairing: (id: number) => call("POST", path`/api/v1/channel/${id}/pairing/start`, { reads: pairingStart }),
  confirmChannelPairing: (id: number, body: { code: string }) =>
    call("POST", path`/api/v1/channel/${id}/pairing/confirm`, { body, reads: pairingEnd }),
  /** Holds the chat's place for a channel that is about to be made in it. */
  reserveChatCreatedChannel: (agentId: string, kind: string, conversationId: string, holderToken: string) =>
    call("POST", RESERVATION, {
      body: { agent_id: agentId, kind, conversation_id: conversationId, holder_token: holderToken },
      reads: reservation,
      unreadable: "invalid_reservation_response",
    }),
  releaseChatCreatedReservation: (kind: string, conversationId: string, reservationId: string) =>
    call("DELETE", RESERVATION, {
      body: { kind, conversation_id: conversationId, reservation_id: reservationId },
    }),
  markChannelCreatedViaChat: (agentId: string, kind: string, identity: ChannelIdentity) =>
    call("POST", `${CHANNELS}/chat-created`, { body: { agent_id: agentId, kind, ...identity } }),
  getChatCreatedChannel: (agentId: string, kind: string) =>
    call("GET", withQuery(`${CHANNELS}/chat-created`, { agent_id: agentId, kind }), { reads: imChannel }),
  /** With what a Slack app of the user's own is made. */
  getSlackManifestTemplate: ({ botName = "" }: { botName?: string | undefined }) =>
    call(
      "GET",
      withQuery(`${CHANNELS}/slack/manifest-template`, { bot_name: botName.trim() || undefined, with_create_url: 1 }),
      {
        reads: slackManualManifestFromResponse,
      },
    ),
  /** Of documents that the agent may read there. */
  getFeishuDocTitles: (id: number) =>
    call("GET", path`/api/v1/channel/${id}/feishu/doc-titles`, { reads: readDocumentTitles }),
  sendFeishuMessage: (id: number, body: { text: string }) =>
    call("POST", path`/api/v1/channel/${id}/feishu/send`, { ...keyed(), body }),
});

/** How agents are reached from other messengers. */
export function createChannelsDomain(core: LocalServerCore) {
  const { getChannelSummary, getChatCreatedChannel, ...others } = calls(core);
  return {
    ...others,
    /** The channel that was made in a chat; none of those stands in `listChannels`. Older devices have none. */
    getChatCreatedChannel: (agentId: string, kind: string): Promise<IMChannel | undefined> =>
      getChatCreatedChannel(agentId, kind).catch((error: unknown) => {
        const isNone = error instanceof LocalServerError && (error.code === CHANNEL_NOT_FOUND || error.code === 404);
        if (isNone || httpStatusOf(error) === 404) return undefined;
        throw error;
      }),
    deleteChatCreatedChannel: (
      id: number,
      expectation: Record<string, unknown>,
      { hosted = false }: { hosted?: boolean } = {},
    ): Promise<void> => {
      const described = call("POST", path`/api/v1/channel/${id}/chat-delete`, { body: expectation });
      return hosted ? forwarded(core, described) : run(core, described);
    },
    /** What came of it says `parseDisconnectResult`. `letGoOfHosted` comes first when the cloud holds it. */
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
      if (allowCache && known && isRecent(known.at, KEPT_MS)) return known.summary;
      const summary = getChannelSummary(agentId);
      const entry = { at: Date.now(), summary };
      summaries.set(key, entry);
      // A newer reading stays.
      summary.catch(() => summaries.get(key) === entry && summaries.delete(key));
      return summary;
    },
  };
}
