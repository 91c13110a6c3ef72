import { useChatStore } from "../store.ts";
import { without } from "#src/utils/without.ts";

/** The chats that panels of this window show, by their composers. */
const inSight = new Set<string>();
export const isInSight = (composer: string): boolean => inSight.has(composer);
/** Of several, the one that came last. */
export const composerInSight = (): string | undefined => [...inSight].at(-1);

/**
 * A panel shows the chat, until the result is called. If it was deleted meanwhile, what is still written there then goes
 * into the next one.
 */
export function showInSight(composer: string): () => void {
  const leave = () => {
    const { deletedInSight, takeUnsentAlong } = useChatStore.getState();
    const deleted = deletedInSight[composer];
    if (!deleted) return;
    takeUnsentAlong(composer, { agentId: deleted.next });
    useChatStore.setState({ deletedInSight: without(deletedInSight, composer) });
  };
  inSight.add(composer);
  window.addEventListener("pagehide", leave);
  return () => {
    inSight.delete(composer);
    window.removeEventListener("pagehide", leave);
    leave();
  };
}
