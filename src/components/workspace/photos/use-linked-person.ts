import { useEffect, useEffectEvent, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { deliverFaceClusterDeepLink, type FaceCluster } from "#src/stores/photos/people.ts";
import { ownLife } from "#src/utils/session/index.ts";
import type { PhotoScreen } from "./photo-screens.ts";

export type LinkedPerson = { initialFaceClusterId?: number | undefined; initialFaceCluster?: FaceCluster | undefined };

/** The screen that is open. A link from elsewhere opens somebody at once, and then as the device has them. */
export function useLinkedPerson(
  client: LocalServerClient,
  { initialFaceClusterId: id, initialFaceCluster: known }: LinkedPerson,
) {
  const [screen, setScreen] = useState<PhotoScreen | undefined>(() =>
    known && known.id === id ? { kind: "person", type: "human", cluster: known } : undefined,
  );
  const deliver = useEffectEvent((device: LocalServerClient, face: number, show: (cluster: FaceCluster) => void) =>
    deliverFaceClusterDeepLink(device, face, known, show),
  );
  useEffect(() => {
    if (id === undefined) return undefined;
    const { isOver, end } = ownLife();
    const show = (cluster: FaceCluster) => {
      if (isOver()) return;
      // Whoever has gone on to something else meanwhile stays there.
      setScreen((now) =>
        !now || (now.kind === "person" && now.cluster.id === cluster.id)
          ? { kind: "person", type: "human", cluster }
          : now,
      );
    };
    deliver(client, id, show).catch((error: unknown) =>
      console.warn("[photos] somebody whom a link leads to can't be read", error),
    );
    return end;
  }, [client, id]);
  return [screen, setScreen] as const;
}
