import { useEffect, useState } from "react";
import { type AppShareCapabilities, getAppShareCapabilities } from "#src/services/apps/capabilities.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { ownLife, sessionKey } from "#src/utils/session/index.ts";

/** What the connected device can do with apps; undefined until it has said so for this session and connection. */
export function useAppSharingCapabilities(client: LocalServerClient | undefined): AppShareCapabilities | undefined {
  const attempt = useConnectionStore(({ activeAttemptId }) => activeAttemptId ?? "");
  const scope = client && `${client.deviceSn}@${client.baseUrl}:${sessionKey()}:${attempt}`;
  const [answer, setAnswer] = useState<{ scope: string; value: AppShareCapabilities }>();
  useEffect(() => {
    if (!client || scope === undefined) return undefined;
    const { isOver, end } = ownLife();
    getAppShareCapabilities(client).then(
      (value) => !isOver() && setAnswer({ scope, value }),
      () => {},
    );
    return end;
  }, [client, scope]);
  return answer?.scope === scope ? answer?.value : undefined;
}
