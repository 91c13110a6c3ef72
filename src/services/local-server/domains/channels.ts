import { BoundedMap } from "#shared/bounded-map.ts";
import { list, openRecord, optional, or, text, type ReadBy } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, domain, withQuery } from "../device-call.ts";

const KEPT_MS = 10_000;

const channelSummary = openRecord({
  agent_id: optional(text(512)),
  /** Words for what the device can do; absent when it doesn't say. */
  capabilities: optional(list(text(128))),
  channels: or(list(openRecord({})), []),
});
export type ChannelSummary = ReadBy<typeof channelSummary>;

// By device token, because an answer belongs to the session in which it was got.
const summaries = new BoundedMap<string, { at: number; summary: Promise<ChannelSummary> }>(32);

const calls = domain({
  getChannelSummary: (agentId?: string) =>
    call("GET", withQuery("/api/v1/channel/summary", { agent_id: agentId }), { reads: channelSummary }),
  /** Of one agent, or of all. */
  listChannels: (agentId?: string) =>
    call("GET", withQuery("/api/v1/channel/channels", { agent_id: agentId }), { reads: list(openRecord({})) }),
});

/** How agents are reached from other messengers. */
export function createChannelsDomain(core: LocalServerCore) {
  const { getChannelSummary, listChannels } = calls(core);
  return {
    listChannels,
    getChannelSummary: async (
      agentId?: string,
      { allowCache }: { allowCache?: boolean } = {},
    ): Promise<ChannelSummary> => {
      await core.ensureAuth();
      const key = JSON.stringify([core.getAuthToken(), agentId]);
      const known = summaries.get(key);
      if (allowCache && known && Date.now() - known.at < KEPT_MS) return known.summary;
      const summary = getChannelSummary(agentId);
      summaries.set(key, { at: Date.now(), summary });
      summary.catch(() => summaries.delete(key));
      return summary;
    },
  };
}
