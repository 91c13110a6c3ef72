import { useEffect, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ownLife } from "#src/utils/session/index.ts";

type Channels = readonly Readonly<Record<string, unknown>>[];

/** The messengers of an agent; null while they load. None where they can't be read, which never holds up a form. */
export function useDeliveryChannels(
  client: LocalServerClient | undefined,
  agentId: string,
  enabled: boolean,
): Channels | null {
  const key = client && agentId && enabled ? `${client.deviceSn}\0${agentId}` : null;
  const [known, setKnown] = useState<{ key: string; channels: Channels }>();
  useEffect(() => {
    if (!key || !client) return undefined;
    const { isOver, end } = ownLife();
    const show = (channels: Channels) => !isOver() && setKnown({ key, channels });
    client.listChannels(agentId).then(show, () => show([]));
    return end;
  }, [client, agentId, key]);
  return known && known.key === key ? known.channels : null;
}
