import type { LocalServerClient } from "#src/services/local-server/index.ts";

/** Under what a conversation was confirmed to exist. */
export const sessionConnectorOverrideAuthorityKey = (
  epoch: number,
  client: Pick<LocalServerClient, "deviceSn">,
  agentId: string,
  convId: string,
): string => JSON.stringify([epoch, client.deviceSn, agentId, convId]);
