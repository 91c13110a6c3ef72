import { useEffect } from "react";
import { useNow } from "#src/hooks/use-now.ts";
import {
  expireRemoteAssistance,
  isActiveRemoteAssistanceStatus,
  isRemoteAssistanceNotFound,
  remoteAssistance,
} from "#src/services/remote-assistance/index.ts";
import { useRemoteAssistanceStore } from "#src/stores/remote-assistance.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { standingNow } from "#src/utils/session/index.ts";

/** Until when support can reach a device; nothing while it can't. */
export function useSupportEnd(deviceSn: string): string | undefined {
  const session = useRemoteAssistanceStore(({ sessions }) => sessions[deviceSn]);
  const remember = useRemoteAssistanceStore((state) => state.remember);
  useEffect(() => {
    const { take, end } = standingNow();
    remoteAssistance.status(deviceSn).then(
      (found) => take(found, (one) => remember(deviceSn, one)),
      (error: unknown) => {
        if (!isRemoteAssistanceNotFound(error)) console.warn("[remote-help] support's access can't be read:", error);
      },
    );
    return end;
  }, [deviceSn, remember]);
  useNow(15_000, session !== undefined);
  const isOpen = session && isActiveRemoteAssistanceStatus(expireRemoteAssistance(session, cloudNow()).status);
  return isOpen ? session.expires_at : undefined;
}
