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

/** Opens a thing to the chat that asked, if one did. Answers whether it did. */
export async function giveToOrigin(
  { origin, agent }: Place,
  granted: Granted,
  isCurrent: () => boolean,
): Promise<boolean> {
  if (!origin || origin.agentId !== agent?.id) return false;
  await grantHardwareToOriginSession(origin.agentId, origin.sessionId, granted, isCurrent);
  return true;
}
