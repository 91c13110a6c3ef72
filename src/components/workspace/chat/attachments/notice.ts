import { flag, mapped, type ReadBy, record, text } from "#shared/readers.ts";
import { normalizeErrorCode } from "#src/utils/chat/converters/errors/index.ts";
import type { ChatAttachment, Message } from "#src/utils/chat/timeline/records.ts";
import { isNoticeCta, readAttachmentPayload } from "./payload.ts";

export const NOTICE_KIND = "interactive.notice";

const notice = record({
  code: mapped(text(), (code) => code || undefined),
  cta: isNoticeCta,
  reason: text(),
  recoverable: flag,
  will_retry: flag,
});
export type Notice = ReadBy<typeof notice>;

/** What a device has to say of a turn. Half a notice is none. */
export const noticePayload = (payload: Record<string, unknown>): Notice | undefined =>
  notice(readAttachmentPayload(NOTICE_KIND, payload));

/** The agent that the notice leads to stands in its only free text. */
export const noticeOpenAgentId = ({ cta, reason }: Notice): string | undefined =>
  (cta === "open_agent" && reason.trim()) || undefined;

/** Whether the notice has anything to show where its actions may be forbidden. */
export function hasNoticeContent({ payload }: Pick<ChatAttachment, "payload">, suppressNoticeActions = false): boolean {
  const read = noticePayload(payload);
  if (!read) return false;
  if (read.cta === "open_agent") return !suppressNoticeActions && noticeOpenAgentId(read) !== undefined;
  return !suppressNoticeActions || normalizeErrorCode(read.code) !== "stream_read";
}

/**
 * Whether a notice tells of the failure, so that the message needn't. One that the user has put away still counts:
 * the same failure must not come back in another form.
 */
export const hasRenderableNotice = ({ chatAttachments = [] }: Message, code?: string): boolean =>
  chatAttachments.some(
    (attachment) =>
      attachment.kind === NOTICE_KIND &&
      attachment.v === 1 &&
      hasNoticeContent(attachment) &&
      (code === undefined || normalizeErrorCode(attachment.payload["code"]) === code),
  );
