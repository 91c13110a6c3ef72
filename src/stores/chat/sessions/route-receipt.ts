import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { ChatState } from "../state.ts";

/** Under what a conversation was confirmed to exist. */
export const sessionConnectorOverrideAuthorityKey = (
  epoch: number,
  client: Pick<LocalServerClient, "deviceSn">,
  agentId: string,
  convId: string,
): string => JSON.stringify([epoch, client.deviceSn, agentId, convId]);

/** Equal to the key of now as long as the conversation is known to exist. */
export const sessionRouteReceipt = (state: ChatState, convId: string): string | undefined =>
  state.connectorOverrideAuthorityByConv[convId];
