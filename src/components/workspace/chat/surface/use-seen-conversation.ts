import { useEffect } from "react";
import { onLook } from "#src/services/page/on-return.ts";
import { useChatStore } from "#src/stores/chat/store.ts";

type Place = { conversationIds: readonly string[]; isInFront: boolean };

/** Where conversations are in view. Of those that lie over each other the last one is; windows lie beside them. */
const places = new Set<Place>();

function tell(): void {
  const all = [...places];
  const front = all.findLast(({ isInFront }) => isInFront);
  const seen = all.filter((place) => place === front || !place.isInFront);
  useChatStore.getState().setConversationsInView(seen.flatMap(({ conversationIds }) => conversationIds));
}

function show(place: Place): () => void {
  places.add(place);
  tell();
  const endLook = onLook(tell);
  return () => {
    endLook();
    places.delete(place);
    tell();
  };
}

/** What comes into any other conversation, or while nobody looks, is unread until somebody does. */
export function useSeenConversation(conversationId: string | null): void {
  useEffect(
    () => show({ conversationIds: conversationId === null ? [] : [conversationId], isInFront: true }),
    [conversationId],
  );
}

/** The same for a small window that shows what was said in some of them. */
export function useSeenConversations(conversationIds: readonly string[]): void {
  const ids = conversationIds.join("\n");
  useEffect(() => (ids ? show({ conversationIds: ids.split("\n"), isInFront: false }) : undefined), [ids]);
}
