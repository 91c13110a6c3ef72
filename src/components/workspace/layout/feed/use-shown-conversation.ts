import { useLocation } from "@tanstack/react-router";

type Place = { pathname: string; search: { conversationId?: string } };

/** The conversation that an address shows; none for another page than the chat. */
export const shownConversation = ({ pathname, search }: Place): string | null =>
  pathname.startsWith("/workspace/chat") ? (search.conversationId ?? null) : null;

export const useShownConversation = (): string | null => useLocation({ select: shownConversation });
