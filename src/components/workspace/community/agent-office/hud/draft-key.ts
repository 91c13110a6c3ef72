import { useAuthStore } from "#src/stores/auth/index.ts";
import { useDeviceInUse } from "#src/stores/connection/index.ts";
import { newAgentDraftKey } from "#src/utils/chat/composer-keys.ts";

/** What somebody writes to an agent in the office has a place of its own. */
export function useOfficeDraftKey(agentId: string): string | undefined {
  const account = useAuthStore(({ userInfo }) => userInfo?.sub.trim());
  const deviceSn = useDeviceInUse();
  return account && deviceSn ? newAgentDraftKey(account, deviceSn, agentId, "office") : undefined;
}
