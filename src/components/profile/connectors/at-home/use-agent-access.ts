import { useLoaded } from "#src/hooks/use-loaded.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

type Kind = "cameras" | "printers";

/** Whether an agent may use the things of a kind. The device has the last word. */
export function useAgentAccess(client: LocalServerClient, kind: Kind, agentId: string | undefined) {
  const key = `hardware access ${client.deviceSn} ${kind} ${agentId}`;
  const { value, refresh } = useLoaded(key, async () =>
    agentId ? (await client.getHardwareAgentAccess(kind, agentId)).level !== "off" : false,
  );
  const change = async (isAllowed: boolean) => {
    if (!agentId) return;
    try {
      await client.setHardwareAgentAccess(kind, agentId, isAllowed ? "read" : "off");
    } finally {
      await refresh();
    }
  };
  return { isAllowed: value ?? false, isKnown: value !== undefined, change, refresh };
}
