import type { ReactNode } from "react";
import { useShallow } from "zustand/react/shallow";
import { useTranslation } from "#src/i18n/chat.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import * as read from "../../cards/card-data.ts";
import type { DecisionOutcome } from "../../cards/decision-card.tsx";
import { DeleteConfirmCard, PermissionPrompt, WorkspaceChangeCard } from "../../cards/decisions.tsx";
import { english } from "../english.ts";
import { useMessageContext } from "../surroundings.ts";
import { cardOutcome } from "./card-outcome.ts";
import { reasonOfReply, type ReplyPath } from "./reply-path.ts";

type DecisionsProps = {
  message: Message;
  replies: ReplyPath;
  /** Whether a card stands here, told which message has answered it. */
  belongs: (by: string | undefined) => boolean;
  /** Asks what no card asks. */
  children?: ReactNode;
};

/** What the button sent before its words changed; chats still have it. */
const FORMER_REFUSALS = ["不要"];

/** The cards on which the user decides. */
export function Decisions({ message, replies, belongs, children }: DecisionsProps) {
  const { t } = useTranslation("chat");
  const permission = read.permissionRequest(message.permissionRequest);
  const deletion = read.deleteConfirm(message.deleteConfirm);
  const change = read.workspaceChange(message.workspaceChange);
  const answers = { confirm: t("approval.approve"), cancel: t("approval.refuse") };
  const decisions = {
    confirm: [answers.confirm, english("approval.approve")],
    cancel: [answers.cancel, english("approval.refuse"), ...FORMER_REFUSALS],
  };
  const rights = {
    confirm: [t("bubble.fileAllowed"), english("bubble.fileAllowed")],
    cancel: [t("bubble.fileDenied"), english("bubble.fileDenied")],
  };
  const outcomes = [
    useOutcome(message, permission, rights),
    useOutcome(message, deletion, decisions),
    useOutcome(message, change, decisions),
  ];
  const asks = [permission, deletion, change].some((card, at) =>
    card?.questionItemId ? card.questionItemId === message.awaitingQuestionItemId : outcomes[at]?.state === "open",
  );
  const [onPermission, onDeletion, onChange] = outcomes.map((outcome) =>
    outcome && belongs("by" in outcome ? outcome.by : undefined) ? outcome : undefined,
  );
  const shared = {
    actions: {
      confirm: () => replies.prepareCardReply().send(answers.confirm),
      cancel: () => replies.prepareCardReply().send(answers.cancel),
    },
    reasonOf: reasonOfReply,
  };
  return (
    <>
      {permission && onPermission && (
        <PermissionPrompt
          request={permission}
          outcome={onPermission}
          onRespond={(action) => replies.respondToPermission(permission.paths, action)}
          reasonOf={reasonOfReply}
        />
      )}
      {deletion && onDeletion && <DeleteConfirmCard data={deletion} outcome={onDeletion} {...shared} />}
      {change && onChange && <WorkspaceChangeCard data={change} outcome={onChange} {...shared} />}
      {!asks && children}
    </>
  );
}

function useOutcome(
  message: Message,
  card: { questionItemId?: string } | undefined,
  answers: Record<"confirm" | "cancel", readonly string[]>,
): DecisionOutcome | undefined {
  const { conversationId } = useMessageContext();
  return useChatStore(
    useShallow(({ messagesByConv }) =>
      card ? cardOutcome(message, card.questionItemId, messagesByConv[conversationId ?? ""] ?? [], answers) : undefined,
    ),
  );
}
