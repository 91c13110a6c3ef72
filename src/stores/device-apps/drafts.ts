import { useEffect, useRef, useState } from "react";
import type { AppDraft } from "#src/services/local-server/domains/app-records.ts";
import { isMissingRouteError } from "#src/services/local-server/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";

const none: readonly AppDraft[] = [];

/** Apps that an agent has begun on the connected device. Never those of another one: they are discarded by their id. */
export function useNasAppDrafts() {
  const client = useLocalServerClient();
  const [held, hold] = useState<{ deviceSn: string; drafts: readonly AppDraft[] }>({ deviceSn: "", drafts: none });
  const generation = useRef(0);
  const reload = async (): Promise<void> => {
    const own = ++generation.current;
    if (!client) return;
    const { deviceSn } = client;
    const drafts = await client.listNasAppDrafts().catch((error: unknown) => {
      if (own === generation.current && !isMissingRouteError(error))
        console.warn("[nas-app-drafts] list failed:", error);
      return none;
    });
    if (own === generation.current) hold({ deviceSn, drafts });
  };
  const reloadNow = useRef(reload);
  useEffect(() => {
    reloadNow.current = reload;
  });
  useEffect(() => {
    void reloadNow.current();
    const current = generation;
    return () => void current.current++;
  }, [client]);
  return {
    drafts: held.deviceSn === client?.deviceSn ? held.drafts : none,
    reload,
    forget: (id: string) => hold((now) => ({ ...now, drafts: now.drafts.filter((draft) => draft.id !== id) })),
  };
}
