import { snMatches } from "#shared/device-serial.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useOpenConversation } from "../feed/use-open-conversation.ts";
import { onlyPage } from "./chat-place.ts";

/** A notification can be about a device that isn't the one in use. */
async function reachDevice(deviceSn: string | undefined): Promise<boolean> {
  if (!deviceSn || snMatches(deviceSn, useConnectionStore.getState().result?.deviceSn)) return true;
  const { devices, switchToDevice } = useRelayStore.getState();
  const binding = bindingOf(devices, deviceSn);
  return binding !== undefined && (await switchToDevice(deviceSn, { binding }));
}

type Session = { agentId: string; sessionId: string; deviceSn?: string | undefined };

/** Shows a conversation for who comes from outside of the chat, on whichever device it is. */
export function useShowSession() {
  const openConversation = useOpenConversation(onlyPage);
  return async ({ agentId, sessionId, deviceSn }: Session): Promise<void> => {
    if (await reachDevice(deviceSn)) await openConversation(agentId, sessionId);
  };
}
