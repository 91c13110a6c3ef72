import { useRouter } from "@tanstack/react-router";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { InTurn } from "#shared/in-turn.ts";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useToday } from "#src/hooks/use-today.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { useConversationDeletion } from "../../conversation-deletion.ts";
import { useDeletionQuestion } from "../../deletion-question.tsx";
import { withoutChatPlace } from "../handoffs/chat-place.ts";
import { conversationKey, groupConversations } from "./conversation-groups.ts";
import { leavingFocus } from "./leaving-focus.ts";
import { ComingConversations, NoConversations } from "./no-conversations.tsx";
import { RailConversationGroup } from "./rail-conversation-group.tsx";
import { endRenaming, keepRefused } from "./renaming.ts";
import { useRailConversationPreview } from "./use-conversation-preview.ts";
import { useWorkspaceConversationRefresh } from "./use-conversation-refresh.ts";
import { useListsTogether } from "./use-lists-together.ts";
import { useOpenConversation } from "./use-open-conversation.ts";
import { useShownConversation } from "./use-shown-conversation.ts";

const ConversationPreview = laterComponent(
  async () => (await import("./conversation-preview.tsx")).ConversationPreview,
);

const renames = new InTurn();
const GROUPS = ["pinned", "today", "week", "earlier"] as const;

/** The conversations of the device's agents. */
export function RailWorkspaceFeed() {
  const { t } = useTranslation("chat");
  const byAgent = useChatStore((state) => state.conversationsByAgent);
  const isConnected = useConnectionStore(selectIsConnected);
  const agents = useWorkspaceStore((state) => state.agents);
  const currentAgentId = useWorkspaceStore((state) => state.currentAgentId);
  const shownId = useShownConversation();
  const today = useToday();
  const groups = useMemo(() => groupConversations(byAgent, today), [byAgent, today]);
  const { target, open, show, scheduleHide, dismiss } = useRailConversationPreview();
  const pointed = useRef<HTMLElement>(null);
  const onPreviewEnter = useCallback(
    (conversation: Conversation, row: HTMLElement) => {
      if (pointed.current !== row) show(conversation, row);
      pointed.current = row;
    },
    [show],
  );
  const onPreviewLeave = useCallback(() => {
    pointed.current = null;
    scheduleHide();
  }, [scheduleHide]);
  const actions = useConversationActions(dismiss);
  useEffect(() => endRenaming, []);
  useWorkspaceConversationRefresh(agents, currentAgentId, isConnected);

  const filled = GROUPS.filter((name) => groups[name].length > 0);
  const isShown = useListsTogether(agents, !filled.length);
  if (!filled.length) return <NoConversations />;
  if (!isShown) return <ComingConversations />;
  return (
    <>
      {filled.map((name) => (
        <RailConversationGroup
          key={name}
          title={t(`feed.${name}`)}
          conversations={groups[name]}
          activeConversationId={shownId}
          actionsEnabled={isConnected}
          newConversationLabel={t("newConversation")}
          onPreviewEnter={onPreviewEnter}
          onPreviewLeave={onPreviewLeave}
          onPreviewDismiss={dismiss}
          {...actions}
        />
      ))}
      {target && <ConversationPreview target={target} open={open} />}
    </>
  );
}

/** What a row can do. Every function stays the same, so that rows are drawn again only when they change. */
function useConversationActions(dismissPreview: () => void) {
  const router = useRouter();
  const isSure = useDeletionQuestion();
  const deleteConversation = useConversationDeletion();
  const openConversation = useOpenConversation();
  const [leaving, setLeaving] = useState<readonly string[]>([]);
  const onOpen = useCallback(
    ({ agentId, id }: Conversation) => {
      dismissPreview();
      void openConversation(agentId, id);
      // Whoever opens a chat writes in it next.
      useChatStore.getState().requestComposerFocus(id);
    },
    [dismissPreview, openConversation],
  );
  const onRename = useCallback((conversation: Conversation, title: string) => {
    const { agentId, id } = conversation;
    // A second title waits for the first one, or the chat would refuse it.
    const renaming = renames.run(id, () => useChatStore.getState().renameChatSession(agentId, id, title));
    void renaming.then((isDone) => isDone || keepRefused(conversationKey(conversation), title));
  }, []);
  const onTogglePin = useCallback(({ agentId, id, isPinned = false }: Conversation) => {
    void leavingFocus(() => useChatStore.getState().setConversationPinned(agentId, id, !isPinned));
  }, []);
  const remove = useCallback(
    async (conversation: Conversation) => {
      const { agentId, id, title } = conversation;
      if (!(await isSure(id, title))) return;
      const key = conversationKey(conversation);
      setLeaving((keys) => [...keys, key]);
      const wasShown = await deleteConversation(agentId, id);
      setLeaving((keys) => keys.filter((other) => other !== key));
      if (!wasShown) return;
      await router.navigate({ to: "/workspace/chat", search: withoutChatPlace, replace: true });
    },
    [isSure, deleteConversation, router],
  );
  const onDelete = useCallback((conversation: Conversation) => void leavingFocus(() => remove(conversation)), [remove]);
  return { leaving, onOpen, onRename, onTogglePin, onDelete };
}
