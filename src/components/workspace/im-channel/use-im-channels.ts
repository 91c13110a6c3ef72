import { useEffect } from "react";
import { watchDisconnects } from "#src/stores/im-channel/disconnects.ts";
import { useMessengerLists } from "./use-messenger-lists.ts";

const POLL_MS = 15_000;

/** The channels of the connected device, as long as somebody looks, with those that are being disconnected. */
export function useIMChannels(wantedAgentId?: string) {
  const channels = useMessengerLists(wantedAgentId, POLL_MS);
  const { key, isConnected } = channels;
  useEffect(() => (key && isConnected ? watchDisconnects() : undefined), [key, isConnected]);
  return channels;
}
