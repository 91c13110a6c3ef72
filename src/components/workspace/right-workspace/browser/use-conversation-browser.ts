import { useEffect, useState } from "react";
import { sameStanding } from "#shared/same-standing.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { httpStatusOf } from "#src/services/local-server/missing-route.ts";
import { followWhileSeen } from "#src/services/page/follow-while-seen.ts";

/** Where the agent's browser runs: on this computer, or on the device. */
export type BrowserBackend = "desktop" | "camofox" | "error" | "loading";

type SettingsClient = Partial<Pick<LocalServerClient, "getConversationSettings">>;
type Asked = { client: SettingsClient; agentId: string; sessionId: string };

const PAUSE_MS = 1500;
const NO_SETTINGS = "404 page not found";

async function readBackend({ client, agentId, sessionId }: Asked): Promise<BrowserBackend> {
  try {
    const { desktop_browser: browser = "desktop" } = await client.getConversationSettings!(agentId, sessionId);
    return browser === "unknown" ? "error" : browser;
  } catch (error) {
    const isOlder = httpStatusOf(error) === 404 && error instanceof Error && error.message.includes(NO_SETTINGS);
    return isOlder ? "desktop" : "error";
  }
}

/** Follows which browser a conversation uses, for as long as somebody looks at it. */
export function useConversationBrowser(
  client: SettingsClient | undefined,
  agentId: string,
  sessionId: string | null,
  enabled: boolean,
): BrowserBackend {
  const [seen, setSeen] = useState<Asked & { backend: BrowserBackend }>();
  const isAsked = enabled && sessionId !== null && client?.getConversationSettings !== undefined;
  useEffect(() => {
    if (!isAsked) return undefined;
    const asked = { client, agentId, sessionId };
    return followWhileSeen(async (isOver) => {
      const found = { ...asked, backend: await readBackend(asked) };
      if (isOver()) return undefined;
      setSeen((before) => (sameStanding(before, found) ? before : found));
      return PAUSE_MS;
    });
  }, [isAsked, client, agentId, sessionId]);

  if (!enabled || sessionId === null) return "desktop";
  if (!client) return "loading";
  if (!client.getConversationSettings) return "desktop";
  const isSeen = seen?.client === client && seen.agentId === agentId && seen.sessionId === sessionId;
  return isSeen ? seen.backend : "loading";
}
