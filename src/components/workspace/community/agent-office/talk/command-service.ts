import type { MessageAttachment } from "#src/utils/chat/timeline/records.ts";
import type { OfficeAgentLiveReply } from "./live-reply.ts";

export interface OfficeDispatchCallbacks {
  /** The command stands in its conversation. That is told also when a later one has taken its place here. */
  onAccepted?: () => void;
  /** The reply has grown, or ended. */
  onReply?: (reply: OfficeAgentLiveReply) => void;
  onClosed?: (reason: string) => void;
}
type Sent = { summary?: string; conversationId?: string; userMessageId?: string };
export type OfficeDispatchResult =
  | ({ ok: true; summary: string } & Omit<Sent, "summary">)
  | { ok: false; error: string };

/** The one way from the office to the chat, which stays the owner of all that is said. */
export interface OfficeChatGateway {
  dispatch(
    agentId: string,
    command: string,
    attachments: readonly MessageAttachment[],
    callbacks: OfficeDispatchCallbacks,
    /** The conversation whose question the command answers, if it does. */
    answers: string | undefined,
    /** The one question that it answers. */
    questionItemId: string | undefined,
  ): Promise<({ ok: true } & Sent) | { ok: false; error?: string }>;
  /** True when the command ends by this, false when it had ended before. */
  cancel(agentId: string): Promise<boolean>;
  stopObserving(agentId: string): boolean;
  isDispatching(agentId: string): boolean;
}

/** Sends commands and answers for what became of them. It never throws. */
export function createOfficeAgentCommandService(gateway: OfficeChatGateway) {
  return {
    async dispatch(
      agentId: string,
      command: string,
      attachments: readonly MessageAttachment[] = [],
      callbacks: OfficeDispatchCallbacks = {},
      answers?: string,
      questionItemId?: string,
    ): Promise<OfficeDispatchResult> {
      const [id, text] = [agentId.trim(), command.trim()];
      if (!id || !text) return { ok: false, error: "empty-command" };
      try {
        const answer = await gateway.dispatch(id, text, attachments, callbacks, answers, questionItemId);
        if (!answer.ok) return { ok: false, error: answer.error || "send-failed" };
        return { ...answer, summary: answer.summary?.trim() ?? "" };
      } catch (error) {
        return { ok: false, error: (error instanceof Error && error.message) || "send-failed" };
      }
    },
    cancel: async (agentId: string): Promise<boolean> => (agentId.trim() ? gateway.cancel(agentId.trim()) : false),
    stopObserving: (agentId: string): boolean => agentId.trim() !== "" && gateway.stopObserving(agentId.trim()),
    isDispatching: (agentId: string): boolean => agentId.trim() !== "" && gateway.isDispatching(agentId.trim()),
  };
}
