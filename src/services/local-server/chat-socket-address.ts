import { CHAT_CONTRACT_VERSION, CHAT_UI_CONTRACT_VERSION_QUERY } from "#shared/chat-protocol.ts";
import { clientDeviceMetadata, desktopClientVersion, primeDesktopClientVersion } from "./client-metadata.ts";
import { joinedUrl } from "./device-address.ts";

/** Sessions that only exist on this screen have other ids; the device wouldn't know them. */
const KNOWN_SESSION = /^(morvane:|cron_)/;

export async function chatSocketAddress(
  baseUrl: string,
  token: string,
  agentId?: string | null,
  sessionId?: string | null,
): Promise<string> {
  await primeDesktopClientVersion();
  const version = desktopClientVersion();
  const query = new URLSearchParams({
    token,
    client: clientDeviceMetadata().client_type,
    ...(version && { client_version: version }),
    [CHAT_UI_CONTRACT_VERSION_QUERY]: String(CHAT_CONTRACT_VERSION),
    ...(agentId && agentId !== "main" && { agent_id: agentId }),
    ...(sessionId && KNOWN_SESSION.test(sessionId) && { session_id: sessionId }),
  });
  return `${joinedUrl(baseUrl, "/ws/chat").replace(/^http/i, "ws")}?${query.toString()}`;
}
