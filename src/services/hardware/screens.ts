import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { TVTarget } from "#src/services/local-server/domains/tv-display.ts";

const SWITCH_MS = 8000;

/** Connects a screen of the home or lets it go. A screen that stays as it was has refused. */
export async function switchScreen(client: LocalServerClient, id: string, connects: boolean): Promise<TVTarget> {
  const screen = await client.setTVTargetConnected(id, connects, { timeoutMs: SWITCH_MS });
  if ((screen.connection_state === "connected") !== connects) throw new Error("TV_CONNECTION_FAILED");
  return screen;
}
