import type { ErrorRecovery, MessagePatch } from "../timeline/records.ts";
import { type ChatErrorPresentation, classifyErrorChannel } from "./errors/index.ts";

/** The card of a failure whose reply keeps its text. Failures without an action of their own get one, too. */
export function historyErrorRecoveryWithBody(
  { code, content, errorRecovery }: ChatErrorPresentation,
  recoverable?: boolean,
): ErrorRecovery {
  if (errorRecovery) return errorRecovery;
  const channel = classifyErrorChannel(code, recoverable);
  return { code, channel, errorType: channel === "C" ? "retryable" : "unrecoverable", reason: content };
}

/** What a failed reply shows: the text that it came to and a card, or else the failure in place of the text. */
export function failedReply(presentation: ChatErrorPresentation, body: string, recoverable?: boolean): MessagePatch {
  return body.trim() === ""
    ? { content: presentation.content, errorRecovery: presentation.errorRecovery }
    : { content: body, errorRecovery: historyErrorRecoveryWithBody(presentation, recoverable) };
}
