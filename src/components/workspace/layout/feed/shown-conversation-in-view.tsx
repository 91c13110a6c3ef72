import { useEffect, useEffectEvent } from "react";
import { Scope } from "#shared/scope.ts";
import { useToday } from "#src/hooks/use-today.ts";
import { listen } from "#src/services/page/listen.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { CONVERSATION_GROUP, SCROLL_REGION } from "../rail/group-animation.ts";
import { type ConversationGroups, groupConversations } from "./conversation-groups.ts";
import { ROW_HEIGHT } from "./conversation-row.tsx";
import { useShownConversation } from "./use-shown-conversation.ts";
import { rootScale } from "./use-window-of-rows.ts";

/** The rail's lower edge fades, and what lies there can't be read. */
const FADED = 24;
/** Between the line below "New chat" and the slip of the chosen row. */
const APART = 4;

/**
 * Scrolls the rail to a conversation that is opened elsewhere: by its first message, a search or a card. One that moves
 * to the top while it is shown takes nobody along.
 */
export function ShownConversationInView(): null {
  const shownId = useShownConversation();
  const byAgent = useChatStore((state) => state.conversationsByAgent);
  const today = useToday();
  const isSearching = useConversationSearchStore(({ open }) => open);
  const isExpanded = useWorkspaceStore(({ railExpanded }) => railExpanded);
  const isListed = isExpanded && !isSearching && Object.values(byAgent).some((list) => list.some(withId(shownId)));
  const opened = isListed ? shownId : null;
  const look = useEffectEvent(() => opened && bringIntoView(opened, groupConversations(byAgent, today)));
  useEffect(() => (opened ? whileRailComes(look) : undefined), [opened]);
  return null;
}

const LONGEST_MS = 5000;

/**
 * After a start the list may not be drawn yet, and apps that come above it push the row out of view again. Whatever the
 * user does ends it.
 */
function whileRailComes(look: () => void): () => void {
  const life = new Scope();
  const end = () => life.end();
  const region = document.querySelector(`[${SCROLL_REGION}]`);
  // It was pressed there. The second press of a double click would hit another one if it moved.
  if (!region || region.querySelector("li [aria-current]:hover")) return end;
  look();
  const sizes = new ResizeObserver(look);
  const observe = () => [region, ...region.children].forEach((element) => sizes.observe(element));
  const parts = new MutationObserver(() => {
    observe();
    look();
  });
  observe();
  parts.observe(region, { childList: true });
  life.add(() => sizes.disconnect());
  life.add(() => parts.disconnect());
  for (const type of ["wheel", "pointerdown", "keydown"] as const) listen(life, document, type, end);
  const timer = setTimeout(end, LONGEST_MS);
  life.add(() => clearTimeout(timer));
  return end;
}

const withId =
  (wanted: string | null) =>
  ({ id }: Conversation) =>
    id === wanted;

function bringIntoView(id: string, groups: ConversationGroups): void {
  const filled = Object.values(groups).filter(({ length }) => length > 0);
  const place = filled.findIndex((conversations) => conversations.some(withId(id)));
  const region = document.querySelector(`[${SCROLL_REGION}]`);
  const group = region?.querySelectorAll(`[${CONVERSATION_GROUP}]`)[place];
  const list = group?.querySelector("ul");
  if (!region || !group || !list) return;
  // Far away in a long list the row itself isn't drawn.
  const row = filled[place]?.findIndex(withId(id)) ?? 0;
  const height = ROW_HEIGHT * rootScale();
  const top = list.getBoundingClientRect().top + row * height;
  const seen = region.getBoundingClientRect();
  const above = seen.top - (row === 0 ? group.getBoundingClientRect().top : top - APART);
  const below = top + height + FADED - seen.bottom;
  if (above > 0) region.scrollTop -= above;
  else if (below > 0) region.scrollTop += below;
}
