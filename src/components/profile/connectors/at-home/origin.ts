import { type Granted, grantHardwareToOriginSession } from "#src/stores/hardware/grants.ts";

/** The chat in which an agent asked for something at home. */
export type Origin = { agentId: string; sessionId: string };

/** What a chat has asked for. */
export type HardwareRequest = {
  origin: Origin | undefined;
  types: readonly string[];
  adapters: readonly string[];
  networkCIDR: string | undefined;
};

/** What every dialog gets to know about the place from which it was opened. */
export type Place = {
  /** The agent whose rights are shown. */
  agent: { id: string; name: string } | undefined;
  origin: Origin | undefined;
};

/** The chat that asked, as long as its agent is the one that is shown. */
export const askingChat = ({ origin, agent }: Place): Origin | undefined =>
  origin?.agentId === agent?.id ? origin : undefined;

/** Opens a thing to the chat that asked, if one did. Answers whether it did. */
export async function giveToOrigin(place: Place, granted: Granted, isCurrent: () => boolean): Promise<boolean> {
  const origin = askingChat(place);
  if (!origin) return false;
  await grantHardwareToOriginSession(origin.agentId, origin.sessionId, granted, isCurrent);
  return true;
}
