import { useEffect, useEffectEvent } from "react";
import { useBrowserHostStore } from "#src/stores/pc-node/index.ts";

/** Whether the conversation's agent has a page open on this computer. */
export const hasOpenPage = (conversationId: string | null): boolean =>
  conversationId !== null && useBrowserHostStore.getState().pages[conversationId] !== undefined;

/** Tells once of each page that the conversation's agent opens on this computer. */
export function useFollowedPage(conversationId: string | null, onOpened: () => void): void {
  const page = useBrowserHostStore(({ pages }) =>
    conversationId === null ? undefined : pages[conversationId]?.session_id,
  );
  const opened = useEffectEvent(onOpened);
  useEffect(() => {
    if (page !== undefined) opened();
  }, [page]);
}
