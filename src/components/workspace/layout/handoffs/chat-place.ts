const CHAT_PLACE: ReadonlySet<string> = new Set(["conversationId", "anchorMessageId", "activityAnchor", "prompt"]);

/** An address search without its place in a chat. Whatever else it says, such as open settings, stays. */
export const withoutChatPlace = (search: object): Record<string, unknown> =>
  Object.fromEntries(Object.entries(search).filter(([name]) => !CHAT_PLACE.has(name)));
