import { isRealSessionId } from "#shared/chat-protocol.ts";
import { snMatches } from "#shared/device-serial.ts";
import { httpStatusOf, isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { agentOfComposer } from "#src/utils/chat/composer-keys.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { makeConnectionGuard, useConnectionStore } from "../../connection/index.ts";
import { hiddenAgents } from "../../workspace/hidden-agents.ts";
import { defaultAgentId, useWorkspaceStore } from "../../workspace/index.ts";
import { useDraftStore } from "../drafts/index.ts";
import { useChatStore } from "../store.ts";
import { confirmChatSession } from "./availability.ts";
import { acceptDeletion, isGone, passOnTexts } from "./deletion.ts";

/*
 * Other clients delete chats and agents also while this one is closed, asleep or without a line. What the user had still to
 * say there would be where no page leads. A list may lack what is there all the same, so the device is asked for each.
 */

/** Where something is still to be said. */
function composersInUse(): Set<string> {
  const { messagesByConv, composerAttachmentsByKey } = useChatStore.getState();
  const unsent = Object.keys(messagesByConv).filter((id) => messagesByConv[id]?.some(isUnsent));
  const withFiles = Object.keys(composerAttachmentsByKey).filter((key) => composerAttachmentsByKey[key]?.length);
  return new Set([...Object.keys(useDraftStore.getState().draftsByConv), ...unsent, ...withFiles]);
}

/** What a connection's device has although its list lacks it. */
const unlisted = new WeakMap<LocalServerClient, Set<string>>();

/** The device has listed an agent's conversations. */
export async function noticeGoneChats(
  client: LocalServerClient,
  agentId: string,
  listed: readonly { id: string }[],
  isStale: () => boolean,
): Promise<void> {
  const known = unlisted.get(client) ?? new Set();
  unlisted.set(client, known);
  const there = new Set(listed.map(({ id }) => id));
  for (const composer of composersInUse()) {
    if (!isRealSessionId(composer) || agentOfComposer(composer) !== agentId) continue;
    if (there.has(composer) || known.has(composer)) continue;
    try {
      await confirmChatSession(client, agentId, composer, () => !isStale());
      known.add(composer);
    } catch (error) {
      if (isStale()) return;
      if (isGone(error)) acceptDeletion(composer);
    }
  }
}

/** Looks whether the device still has the agents to whom something is still to be said. */
export const noticeGoneAgents = oneAtATime(async () => {
  const { agents, agentsLoadedDeviceSn } = useWorkspaceStore.getState();
  const { client, deviceSn } = useConnectionStore.getState().result ?? {};
  const next = defaultAgentId(agents);
  if (!client || !deviceSn || !snMatches(deviceSn, agentsLoadedDeviceSn) || next === null) return;
  const isOver = makeConnectionGuard(deviceSn);
  const wanted = new Set([...composersInUse()].map(agentOfComposer));
  for (const agentId of wanted) {
    if (agentId === undefined || hiddenAgents.has(agentId) || agents.some(({ id }) => id === agentId)) continue;
    const isThere = await client.getAgent(agentId).then(
      () => true,
      (error: unknown) => httpStatusOf(error) !== 404 || isMissingRouteError(error),
    );
    if (isOver()) return;
    if (!isThere) passOnTexts(agentId, next);
  }
});

/** Runs once in every page. */
export const followAgents = (): (() => void) =>
  useWorkspaceStore.subscribe(({ agents, agentsLoadedDeviceSn: deviceSn }, before) => {
    if (deviceSn !== null && (agents !== before.agents || deviceSn !== before.agentsLoadedDeviceSn))
      noticeGoneAgents("all");
  });
