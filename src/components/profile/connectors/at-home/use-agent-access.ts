import { useLoaded } from "#src/hooks/use-loaded.ts";
import { t } from "#src/i18n/index.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";

type Kind = "cameras" | "printers";

/** Whether an agent may use the things of a kind. The device has the last word. */
export function useAgentAccess(client: LocalServerClient, kind: Kind, agentId: string | undefined) {
  const key = `hardware access ${client.deviceSn} ${kind} ${agentId}`;
  const look = async (id: string) => (await client.getHardwareAgentAccess(kind, id)).level !== "off";
  const { value, refresh } = useLoaded(key, async () => {
    if (!agentId) return false;
    try {
      return await look(agentId);
    } catch (error) {
      if (isMissingRouteError(error)) return "missing";
      throw error;
    }
  });
  const change = async (isAllowed: boolean) => {
    if (!agentId) return;
    try {
      await settledIf(
        () => client.setHardwareAgentAccess(kind, agentId, isAllowed ? "read" : "off"),
        async () => (await look(agentId)) === isAllowed,
      );
    } finally {
      await refresh();
    }
  };
  return {
    isAllowed: value === true,
    isKnown: typeof value === "boolean",
    /** Why nothing can be allowed. */
    obstacle: value === "missing" ? t("device:failure.tooOld") : undefined,
    change,
    refresh,
  };
}
