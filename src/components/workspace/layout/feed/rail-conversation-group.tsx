import {
  type KeyboardEvent,
  memo,
  type ReactNode,
  useCallback,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { cn } from "#src/components/ui/class-names.ts";
import { lineOfRowKey } from "#src/components/ui/menu/row-keys.ts";
import { takeFocus } from "#src/components/ui/overlay/focus.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { type SessionAttention, sessionAttention } from "#src/utils/chat/converters/session-attention.ts";
import type { ChatState } from "#src/stores/chat/state.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { type TurnState, useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { CONVERSATION_GROUP } from "../rail/group-animation.ts";
import { conversationKey } from "./conversation-groups.ts";
import { ConversationMenu } from "./conversation-menu.tsx";
import { ConversationRow, type MenuAnchor, ROW_HEIGHT, TitleInput } from "./conversation-row.tsx";
import { beginRenaming, endRenaming, keptTitle, useRenaming } from "./renaming.ts";
import { heightOfRows, useWindowOfRows } from "./use-window-of-rows.ts";

type RailConversationGroupProps = {
  title: string;
  conversations: readonly Conversation[];
  activeConversationId: string | null;
  /** Whether the device can be asked to change something. */
  actionsEnabled: boolean;
  newConversationLabel: string;
  /** The keys of those that the device is deleting. */
  leaving: readonly string[];
  onOpen: (conversation: Conversation) => void;
  onRename: (conversation: Conversation, title: string) => void;
  onTogglePin: (conversation: Conversation) => void;
  onDelete: (conversation: Conversation) => void;
  onPreviewEnter: (conversation: Conversation, anchor: HTMLElement) => void;
  onPreviewLeave: () => void;
  onPreviewDismiss: () => void;
  headerAction?: ReactNode;
  /** Keeps the title in view while its rows scroll. */
  stickyHeader?: boolean;
  /** Leaves the rows alone. */
  hideHeader?: boolean;
  footer?: ReactNode;
};

/** Conversations under a title. */
export const RailConversationGroup = memo(function RailConversationGroup({
  title,
  headerAction,
  stickyHeader = false,
  hideHeader = false,
  footer,
  ...list
}: RailConversationGroupProps) {
  const id = useId();
  if (hideHeader) {
    return (
      <>
        <ConversationList label={title} {...list} />
        {footer}
      </>
    );
  }
  return (
    <section {...{ [CONVERSATION_GROUP]: "" }} className="mt-2">
      <div
        data-conversation-list-header={stickyHeader ? "" : undefined}
        className={cn(
          "flex h-9 items-center justify-between px-3 pt-1",
          stickyHeader && "sticky top-0 z-1 -mx-1 bg-canvas px-4",
        )}
      >
        <h2 id={id} className="truncate text-caption font-medium text-tertiary select-none">
          {title}
        </h2>
        {headerAction}
      </div>
      <ConversationList label={title} {...list} />
      {footer}
    </section>
  );
});

/** What the page has of a conversation can be older than its news. */
function attentionTo({ ending }: Conversation, known: SessionAttention | "" = ""): SessionAttention | undefined {
  if (known === "sendFailed" || !ending) return known || undefined;
  return ending === "answered" ? undefined : ending;
}

/** What the last messages say that this window has, as one text: streamed words draw nothing anew. */
const attentionOfSessions = ({ messagesByConv }: ChatState): string =>
  Object.entries(messagesByConv)
    .flatMap(([id, messages]) => [id, sessionAttention(messages) ?? ""].join("\t"))
    .join("\n");

/** Where an agent waits for the user. As one text, so that the other phases of turns draw nothing anew. */
const askingSessions = ({ turnPhaseBySession }: TurnState): string =>
  [...turnPhaseBySession].flatMap(([id, { phase }]) => (phase === "clarify" ? id : [])).join("\n");

type ConversationListProps = Omit<
  RailConversationGroupProps,
  "title" | "headerAction" | "stickyHeader" | "hideHeader" | "footer"
> & { label: string };

function ConversationList({
  label,
  conversations,
  activeConversationId,
  actionsEnabled,
  newConversationLabel,
  leaving,
  onOpen,
  onRename,
  onTogglePin,
  onDelete,
  onPreviewEnter,
  onPreviewLeave,
  onPreviewDismiss,
}: ConversationListProps) {
  const { t } = useTranslation("chat");
  const rows = useRef<HTMLUListElement>(null);
  const { from, to } = useWindowOfRows(rows, conversations.length, ROW_HEIGHT);
  const running = useTurnStateStore((state) => state.turnStateBySession);
  const askingIds = useTurnStateStore(askingSessions);
  const asking = useMemo(() => new Set(askingIds.split("\n")), [askingIds]);
  const attentions = useChatStore(attentionOfSessions);
  const attention = useMemo(
    () => new Map(attentions.split("\n").map((line) => line.split("\t") as [string, SessionAttention | ""])),
    [attentions],
  );
  const [menu, setMenu] = useState<{ conversation: Conversation; anchor: MenuAnchor; open: boolean }>();
  const renaming = useRenaming(({ key }) => key);
  const labels = useMemo(
    () => ({
      untitled: newConversationLabel,
      unread: t("session.unread"),
      atWork: t("session.atWork"),
      asks: t("session.asks"),
      replyFailed: t("session.failed"),
      sendFailed: t("session.unsent"),
      aborted: t("session.stopped"),
      actionsOf: (title: string) => t("session.actions", { title }),
    }),
    [t, newConversationLabel],
  );
  const onMenu = useCallback(
    (conversation: Conversation, anchor: MenuAnchor) => {
      onPreviewDismiss();
      setMenu({ conversation, anchor, open: true });
    },
    [onPreviewDismiss],
  );
  const onKey = useCallback(
    (conversation: Conversation, event: KeyboardEvent) => {
      const line = lineOfRowKey(event);
      if (line) event.preventDefault();
      if (line === "rename") beginRenaming(conversationKey(conversation));
      if (line === "delete") onDelete(conversation);
    },
    [onDelete],
  );
  const shown = conversations.slice(from, to);
  const rename = (conversation: Conversation, name: string | null | undefined) => {
    const next = name?.trim();
    if (next && next !== conversation.title) onRename(conversation, next);
  };
  useEffect(() => {
    if (renaming === undefined || to === 0) return;
    const place = conversations.findIndex((conversation) => conversationKey(conversation) === renaming);
    const renamed = conversations[place];
    if (!renamed || (place >= from && place < to)) return;
    // A field that is scrolled away is left, or it would take the focus when it comes back.
    const written = keptTitle();
    endRenaming();
    rename(renamed, written);
  });
  const tabStop = shown.find(({ id }) => id === activeConversationId) ?? shown[0];
  const menuOf = menu?.open ? conversationKey(menu.conversation) : undefined;
  return (
    <>
      <ul
        ref={rows}
        aria-label={label}
        style={{ height: heightOfRows(conversations.length, ROW_HEIGHT), paddingTop: heightOfRows(from, ROW_HEIGHT) }}
      >
        {shown.map((conversation, place) => {
          const key = conversationKey(conversation);
          if (key === renaming) {
            const finish = (name: string | null, byKey: boolean) => {
              flushSync(endRenaming);
              if (byKey) takeFocus(rows.current?.children[place]?.querySelector("[data-conversation]"));
              rename(conversation, name);
            };
            return <TitleInput key={key} title={conversation.title} label={t("session.rename")} onDone={finish} />;
          }
          return (
            <ConversationRow
              key={key}
              conversation={conversation}
              active={conversation.id === activeConversationId}
              isTabStop={conversation === tabStop}
              isRunning={running.has(conversation.id)}
              isAsking={asking.has(conversation.id)}
              attention={attentionTo(conversation, attention.get(conversation.id))}
              isLeaving={leaving.includes(key)}
              menuOpen={key === menuOf}
              actionsEnabled={actionsEnabled}
              labels={labels}
              onOpen={onOpen}
              onMenu={onMenu}
              onKey={onKey}
              onPreviewEnter={onPreviewEnter}
              onPreviewLeave={onPreviewLeave}
            />
          );
        })}
      </ul>
      {menu && (
        <ConversationMenu
          {...menu}
          hasButton={actionsEnabled}
          onClose={() => setMenu({ ...menu, open: false })}
          onRename={(conversation) => beginRenaming(conversationKey(conversation))}
          onTogglePin={onTogglePin}
          onDelete={onDelete}
        />
      )}
    </>
  );
}
