import { GripVertical, Paperclip, Pencil, X } from "lucide-react";
import { useMemo } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { nameSkills } from "#src/stores/chat/skill-names.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { canSteerQueuedMessage, isQueueSteerPending } from "#src/utils/chat/turn-intent.ts";
import { BEHIND_COMPOSER } from "../../behind-composer.ts";
import { selectCanSteer, useComposerState, useIsReadOnly } from "../modes.ts";
import { singleClick } from "../../single-click.ts";
import { discardComposerAttachments } from "../uploads/discard.ts";
import { useQueuedMessageReorder } from "./use-queued-message-reorder.ts";

type WaitingMessagesProps = {
  conversationId: string;
  messages: readonly Message[];
  onEdit: (message: Message) => void;
};

/** The messages that leave when the running turn has ended, tucked under the composer's upper edge. */
export function WaitingMessages({ conversationId, messages, onEdit }: WaitingMessagesProps) {
  const { t } = useTranslation("chat");
  const isSteering = messages.some(isQueueSteerPending);
  const isLocked = useIsReadOnly() || isSteering;
  const ids = useMemo(() => messages.map(({ id }) => id), [messages]);
  const reorder = useQueuedMessageReorder(conversationId, ids, isLocked);
  const byId = new Map(messages.map((message) => [message.id, message]));
  const place = ids.indexOf(reorder.announcedId ?? "") + 1;
  return (
    <div className={cn(BEHIND_COMPOSER, "pr-1.5 pl-1")}>
      <ul
        ref={reorder.listRef}
        aria-label={t("queue.title")}
        className={cn("max-h-34 overflow-y-auto", reorder.preview && "cursor-grabbing")}
      >
        {reorder.order.map((id, index) => {
          const message = byId.get(id);
          return (
            message && (
              <li
                key={id}
                data-waiting-row=""
                className={cn(
                  "flex h-8 items-center gap-2 rounded-control text-footnote text-secondary",
                  reorder.preview?.id === id && "bg-fill text-primary",
                )}
              >
                <button
                  type="button"
                  aria-label={t("queue.move", { text: nameSkills(message.content) })}
                  className="grid h-8 w-5 shrink-0 cursor-grab touch-none place-items-center rounded-chip text-rest -outline-offset-3 hover:text-primary active:cursor-grabbing data-pointer-focus:outline-none"
                  onPointerDown={(event) => reorder.onGripPointerDown(event, id)}
                  onKeyDown={(event) => reorder.onGripKeyDown(event, index)}
                >
                  <GripVertical className="size-3.5" strokeWidth={1.75} aria-hidden />
                </button>
                <span className="min-w-0 truncate">{nameSkills(message.content)}</span>
                {message.attachments?.length ? (
                  <Paperclip
                    role="img"
                    aria-label={t("pending.title")}
                    className="size-3.5 shrink-0 text-rest"
                    strokeWidth={1.75}
                  />
                ) : null}
                <span className="flex-1" />
                <RowActions {...{ conversationId, message, isSteering, onEdit }} />
              </li>
            )
          );
        })}
      </ul>
      <span className="sr-only" aria-live="polite">
        {place > 0 && t("queue.moved", { place, count: ids.length })}
      </span>
    </div>
  );
}

type RowActionsProps = Pick<WaitingMessagesProps, "conversationId" | "onEdit"> & {
  message: Message;
  /** One of them is on its way into the turn; the next one can follow when it is there. */
  isSteering: boolean;
};

function RowActions({ conversationId, message, isSteering, onEdit }: RowActionsProps) {
  const { t } = useTranslation("chat");
  const text = nameSkills(message.content);
  const state = useComposerState(conversationId);
  const canEverSteer = useChatStore(selectCanSteer(conversationId));
  const canSteer =
    canEverSteer && !isSteering && state.mode === "queue" && state.turnId && canSteerQueuedMessage(message);
  if (isQueueSteerPending(message))
    return <span className="pr-2 text-caption text-tertiary">{t("queue.onItsWay")}</span>;
  const action =
    "grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary -outline-offset-3";
  return (
    <>
      {canSteer && (
        <Button
          variant="ghost"
          size="auto"
          className="h-7 px-2 text-caption"
          onClick={singleClick(() => useChatStore.getState().steerQueuedMessage(conversationId, message.id))}
        >
          {t("queue.steer")}
        </Button>
      )}
      <IconTooltipButton
        label={t("queue.edit")}
        aria-label={`${t("queue.edit")}: ${text}`}
        className={action}
        onClick={singleClick(() => {
          if (useChatStore.getState().cancelQueuedMessage(conversationId, message.id, { edit: true })) onEdit(message);
        })}
      >
        <Pencil className="size-3.5" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
      <IconTooltipButton
        label={t("queue.remove")}
        aria-label={`${t("queue.remove")}: ${text}`}
        className={action}
        onClick={singleClick(() => {
          if (useChatStore.getState().cancelQueuedMessage(conversationId, message.id))
            discardComposerAttachments(getCurrentLocalServerClient(), message.attachments ?? []);
        })}
      >
        <X className="size-3.5" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </>
  );
}
