import { AppWindow, Pencil, Pin, PinOff, Trash2 } from "lucide-react";
import { Menu } from "#src/components/ui/menu/menu.tsx";
import { withRowKeys } from "#src/components/ui/menu/row-keys.ts";
import { takeFocus } from "#src/components/ui/overlay/focus.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { chatWindowOpener } from "../../detach-chat.ts";
import type { MenuAnchor } from "./conversation-row.tsx";

export type ConversationChanges = {
  onRename: (conversation: Conversation) => void;
  onTogglePin: (conversation: Conversation) => void;
  onDelete: (conversation: Conversation) => void;
};

type ConversationMenuProps = ConversationChanges & {
  open: boolean;
  conversation: Conversation;
  anchor: MenuAnchor;
  /** Whether the row still has a button for this menu. */
  hasButton: boolean;
  onClose: () => void;
};

/** What can be done with a conversation. One menu serves all rows of a group. */
export function ConversationMenu({
  open,
  conversation,
  anchor: { at, from, byKey },
  hasButton,
  onClose,
  onRename,
  onTogglePin,
  onDelete,
}: ConversationMenuProps) {
  const { t } = useTranslation("chat");
  const { id: conversationId, agentId, title, isPinned = false, supportsPinning = false } = conversation;
  const openWindow = chatWindowOpener({ agentId, conversationId, title: title || t("newConversation") });
  const items = [
    { key: "rename", label: t("session.rename"), icon: <Pencil />, onClick: () => onRename(conversation) },
    ...(supportsPinning
      ? [
          {
            key: "pin",
            label: t(isPinned ? "session.unpin" : "session.pin"),
            icon: isPinned ? <PinOff /> : <Pin />,
            onClick: () => onTogglePin(conversation),
          },
        ]
      : []),
    ...(openWindow
      ? [{ key: "window", label: t("session.openInWindow"), icon: <AppWindow />, onClick: () => openWindow() }]
      : []),
    { key: "line", type: "divider" as const },
    {
      key: "delete",
      label: t("session.delete"),
      icon: <Trash2 />,
      danger: true,
      onClick: () => onDelete(conversation),
    },
  ];
  const close = () => {
    takeFocus((!hasButton && from?.parentElement?.querySelector("[data-conversation]")) || from);
    onClose();
  };
  return (
    <Menu
      open={open}
      items={withRowKeys(items)}
      anchor={() => at}
      placement={at instanceof HTMLElement ? "bottomRight" : "bottomLeft"}
      focusFirst={byKey}
      onDismiss={close}
      onSelect={(item) => {
        close();
        item.onClick?.();
      }}
    />
  );
}
