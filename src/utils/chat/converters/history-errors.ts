import { isShown } from "../timeline/body.ts";
import type { AppActivity, ErrorRecovery, Message, MessagePatch, TextActivity } from "../timeline/records.ts";
import { type ChatErrorPresentation, classifyErrorChannel, userCreditsErrorPresentation } from "./errors/index.ts";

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

const creditsError = (message: string) => userCreditsErrorPresentation({ message });

/** Some devices say only in a step of the turn that the user's credits are used up. */
export const tellsOfUsedCredits = (step: AppActivity): step is TextActivity =>
  step.kind === "text" && step.status !== "streaming" && isShown(step) && creditsError(step.text) !== undefined;

/** What becomes of the reply with such a step. */
export function creditsFailure({ content, historyBodyAuthority }: Message, diagnostic: TextActivity): MessagePatch {
  const error = creditsError(diagnostic.text);
  const keepsBody = content !== "" && !creditsError(content);
  return {
    content: keepsBody ? content : error?.content,
    historyBodyAuthority: (keepsBody && historyBodyAuthority) || { source: "legacy" },
    agentStatus: "error",
    historyStatus: "error",
    errorRecovery: error?.errorRecovery,
  };
}
