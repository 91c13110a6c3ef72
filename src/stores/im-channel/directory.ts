import { isMissingListError, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { ChannelSummary } from "#src/utils/im-channel/channel.ts";
import { DEVICE_IM_CAPABILITY, type IMSettingsDirectory } from "#src/utils/im-channel/states.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { SessionBoundaryError, sessionKey } from "#src/utils/session/index.ts";

/** So long a reading serves whoever looks next. */
const FRESH_MS = 10_000;

type Client = Pick<LocalServerClient, "ensureAuth" | "getAuthToken" | "getChannelSummary" | "listChannels">;
type Reader = { client: Client; agentId: string; subject: string };
type Slot = Reader & {
  pending: Promise<IMSettingsDirectory> | undefined;
  previous: { value: IMSettingsDirectory; at: number } | undefined;
};

/** The one reading of the page: the newest that anybody has asked for. */
let slot: Slot | undefined;

const isFor = (known: Slot | undefined, { client, agentId, subject }: Reader): known is Slot =>
  known?.client === client && known.agentId === agentId && known.subject === subject;

const isOfAgent = ({ agent_id: owner }: ChannelSummary, agentId: string) => owner === undefined || owner === agentId;

/** What the device tells about the messengers of its agents. Those who ask at the same time share one reading. */
export function readIMSettingsDirectory(
  client: Client,
  agentId: string,
  subject: string,
  force = false,
): Promise<IMSettingsDirectory> {
  const reader = { client, agentId, subject };
  const known = isFor(slot, reader) ? slot : undefined;
  if (!force && known?.pending) return known.pending;
  if (!force && known?.previous && isRecent(known.previous.at, FRESH_MS)) return Promise.resolve(known.previous.value);
  const own: Slot = { ...reader, pending: undefined, previous: known?.previous };
  slot = own;
  const reading = read(own);
  own.pending = reading;
  reading.then(
    () => (own.pending = undefined),
    () => {
      if (slot === own) slot = undefined;
    },
  );
  return reading;
}

async function read(own: Slot): Promise<IMSettingsDirectory> {
  const { client, agentId } = own;
  const standing = () => `${sessionKey()} ${client.getAuthToken()}`;
  if (!client.getAuthToken()) await client.ensureAuth();
  const began = standing();
  const summary = await client.getChannelSummary(agentId, { allowCache: false });
  const listsChannels = isOfAgent(summary, agentId) && summary.capabilities?.includes(DEVICE_IM_CAPABILITY);
  // One that has no such list tells about one agent at a time.
  const list = () =>
    client.listChannels().catch((error: unknown) => {
      if (isMissingListError(error)) return null;
      throw error;
    });
  const channels = listsChannels ? await list() : null;
  if (standing() !== began) throw new SessionBoundaryError();
  // Who was overtaken by a newer reading of the same lists gets that one's answer.
  if (slot !== own) {
    if (isFor(slot, own) && slot.pending) return slot.pending;
    if (isFor(slot, own) && slot.previous) return slot.previous.value;
    throw new SessionBoundaryError();
  }
  const value = { summary, channels };
  own.previous = isOfAgent(summary, agentId) ? { value, at: Date.now() } : undefined;
  return value;
}
