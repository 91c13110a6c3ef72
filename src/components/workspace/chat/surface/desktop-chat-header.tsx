import { ChevronDown, History, PanelRight, Plus, Settings2, SquarePen, Trash2 } from "lucide-react";
import { useEffect } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useConversationDeletion } from "../../conversation-deletion.ts";
import { useDeletionQuestion } from "../../deletion-question.tsx";
import { detachChatHandle } from "../../detach-chat.ts";

type DesktopChatHeaderProps = {
  agent: { id: string; name: string };
  conversationId: string | null;
  onOpen: (conversationId: string) => void;
  onNewSession: () => void;
  /** Leads to another agent. Absent where the chat stays with its own. */
  onChooseAgent?: ((agentId: string) => void) | undefined;
  /** The open conversation is gone; the next one, if there is any, takes its place. */
  onDeleted: (nextConversationId: string | undefined) => void;
  /** What stands beside the chat; a chat in a window of its own has nothing there. */
  beside?: { isOpen: boolean; toggle: () => void } | undefined;
};

const NEW_AGENT = "\0new";

type AgentMenuProps = Pick<DesktopChatHeaderProps, "agent"> & { onChoose: (id: string) => void; className: string };

/** Whose chat it is, and the way to the other agents. */
function AgentMenu({ agent, onChoose, className }: AgentMenuProps) {
  const { t } = useTranslation("chat");
  const agents = useWorkspaceStore((state) => state.agents);
  return (
    <Dropdown
      className={cn("shrink-0", className)}
      menuClassName="w-60 [--most:24rem]"
      items={[
        ...agents.map(({ id, name }) => ({ key: id, label: name, selected: id === agent.id })),
        { type: "divider", key: "divider" },
        { key: NEW_AGENT, label: t("header.newAgent"), icon: <Plus className="size-4" strokeWidth={1.75} /> },
      ]}
      onSelect={(id) => {
        if (id === NEW_AGENT) useWorkspaceStore.getState().openAgentConfigModal("new-agent");
        else if (id !== agent.id) onChoose(id);
      }}
    >
      <Button
        variant="ghost"
        size="toolbar"
        className="max-w-40 px-2 font-normal text-tertiary"
        aria-label={t("header.agents", { agent: agent.name })}
      >
        <span className="truncate">{agent.name}</span>
        <ChevronDown aria-hidden className="size-3.5" />
      </Button>
    </Dropdown>
  );
}

/** Above a chat that hasn't begun: it can begin with any agent. */
export const NewChatHeader = ({ agent, onChoose }: Omit<AgentMenuProps, "className">) => (
  <div className="flex h-14 shrink-0 items-center pl-(--module-header-start)">
    <AgentMenu agent={agent} className="-ml-2" onChoose={onChoose} />
  </div>
);

const NONE: readonly Conversation[] = [];

/** The bar above a conversation: what it is about, and the way to the others. */
export function DesktopChatHeader(props: DesktopChatHeaderProps) {
  const { agent, conversationId, onOpen, onNewSession, onChooseAgent, onDeleted, beside } = props;
  const { t } = useTranslation("chat");
  const isSure = useDeletionQuestion();
  const deleteConversation = useConversationDeletion();
  const conversations = useChatStore(({ conversationsByAgent }) => conversationsByAgent[agent.id] ?? NONE);
  const isCreating = useChatStore(({ creatingNewSession }) => creatingNewSession);
  const name = conversations.find(({ id }) => id === conversationId)?.title;
  const isListed = useChatStore(({ sessionsFetchedAtByAgent }) => sessionsFetchedAtByAgent[agent.id] !== undefined);
  const isGone = useChatStore(({ deletedInSight }) => deletedInSight[conversationId ?? ""] !== undefined);
  const title = name || t("newConversation");
  const detach = conversationId ? detachChatHandle({ agentId: agent.id, conversationId, title }) : {};
  useEffect(() => {
    if (!name) return;
    const call = desktop()?.window?.setDetachedChatTitle;
    call?.(name);
    // What follows in the same window has no name yet, or says it itself.
    return () => call?.(t("newConversation"));
  }, [name, t]);

  const remove = async () => {
    // Who has gone elsewhere meanwhile stays there.
    if (
      !conversationId ||
      !(await isSure(conversationId, title)) ||
      !(await deleteConversation(agent.id, conversationId))
    )
      return;
    const left = useChatStore.getState().conversationsByAgent[agent.id] ?? NONE;
    onDeleted(left.find(({ id }) => id !== conversationId)?.id);
  };
  return (
    <DesktopModuleHeader
      start={
        <>
          <h1 {...detach} dir="auto" className="truncate text-left text-small font-semibold">
            {/* An older chat isn't called a new one while its name is on the way. */}
            {(name || isListed || !conversationId) && title}
          </h1>
          {/* Beside a file there may be room for one name only. */}
          {onChooseAgent && (
            <AgentMenu agent={agent} className="-ml-4 @max-[26rem]/module-header:hidden" onChoose={onChooseAgent} />
          )}
        </>
      }
      end={
        <>
          <Dropdown
            placement="bottomRight"
            menuClassName="w-72 [--most:24rem]"
            items={conversations.map(({ id, title }) => ({
              key: id,
              label: title || t("newConversation"),
              selected: id === conversationId,
            }))}
            onSelect={onOpen}
          >
            <Button
              variant="ghost"
              size="toolbar-icon"
              className="text-rest"
              aria-label={t("header.conversations", { agent: agent.name })}
              disabled={conversations.length === 0}
            >
              <History className="size-4" strokeWidth={1.75} />
            </Button>
          </Dropdown>
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="text-rest"
            aria-label={t("header.newSessionTip")}
            busy={isCreating}
            onClick={onNewSession}
          >
            <SquarePen className="size-4" strokeWidth={1.75} />
          </Button>
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="text-rest"
            aria-label={t("session.delete")}
            disabled={!conversationId || isGone}
            onClick={() => void remove()}
          >
            <Trash2 className="size-4" strokeWidth={1.75} />
          </Button>
          <Button
            variant="ghost"
            size="toolbar-icon"
            className="text-rest"
            aria-label={t("header.agentSettings", { agent: agent.name })}
            onClick={() => useWorkspaceStore.getState().openAgentConfigModal()}
          >
            <Settings2 className="size-4" strokeWidth={1.75} />
          </Button>
          {beside && (
            <Button
              variant="ghost"
              size="toolbar-icon"
              className="text-rest"
              aria-label={t(beside.isOpen ? "beside.hide" : "beside.show")}
              onClick={beside.toggle}
            >
              <PanelRight className="size-4" strokeWidth={1.75} />
            </Button>
          )}
        </>
      }
    />
  );
}
