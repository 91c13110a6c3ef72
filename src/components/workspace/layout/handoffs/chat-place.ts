import { searchWithoutSettings } from "#src/utils/settings/search.ts";

const CHAT_PLACE: ReadonlySet<string> = new Set(["conversationId", "anchorMessageId", "activityAnchor", "prompt"]);

/** An address search without its place in a chat. Whatever else it says, such as open settings, stays. */
export const withoutChatPlace = (search: object): Record<string, unknown> =>
  Object.fromEntries(Object.entries(search).filter(([name]) => !CHAT_PLACE.has(name)));

/** For who comes from outside of the window: what they want to see must not open behind the settings. */
export const onlyPage = (search: object): Record<string, unknown> => searchWithoutSettings(withoutChatPlace(search));
