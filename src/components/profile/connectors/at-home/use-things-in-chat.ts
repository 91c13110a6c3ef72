import { useLoaded } from "#src/hooks/use-loaded.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { thingsInChat } from "#src/stores/hardware/in-chat.ts";
import type { Origin } from "./origin.ts";

/** The things at home, and what keeps the agent of a chat from each of them. */
export function useThingsInChat(client: LocalServerClient | undefined, chat: Origin | undefined) {
  const key = `things in chat ${client?.deviceSn} ${chat?.agentId} ${chat?.sessionId}`;
  return useLoaded(key, async () => (client && chat ? thingsInChat(client, chat.agentId, chat.sessionId) : []));
}
