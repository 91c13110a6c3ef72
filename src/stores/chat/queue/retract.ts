import { rememberRetractedTurn } from "../endings/retracted-turns.ts";
import { agentBubbleHasVisibleOutput } from "../endings/visible-output.ts";
import { useChatStore } from "../store.ts";
import { messagesTakenBack } from "../taken-back.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import { isPendingTurn, isUserMessage, messagesPatch, ownerOfTurn } from "../turns.ts";
import { backInComposerPatch, putIntoDraft, tellOfLostQuotes } from "./back-in-composer.ts";

/**
 * Takes back the message of a stopped turn that has said nothing: it stands in the composer again, as if it had never
 * been sent. False when there is something to see, or the text can't be kept there.
 */
export function retractTurn(convId: string, turnId: string): boolean {
  const messages = useChatStore.getState().messagesByConv[convId] ?? [];
  const owner = ownerOfTurn(turnId);
  const question = owner && messages.findLast(isUserMessage(owner.msgId));
  const isReply = ({ role, turnId: own }: (typeof messages)[number]) => role === "agent" && own === turnId;
  if (!question || messages.some((message) => isReply(message) && agentBubbleHasVisibleOutput(message))) return false;
  if (!putIntoDraft(convId, question)) return false;
  // What never left can't come back with the history.
  if (!isPendingTurn(turnId)) {
    const places = messages.map((message) => (message === question ? 0 : (placeInHistory(message) ?? 0)));
    rememberRetractedTurn({
      convId,
      turnId,
      minHistoryId: placeInHistory(question) ?? Math.max(0, ...places) + 1,
      userContent: question.content,
    });
  }
  useChatStore.setState((state) => ({
    ...messagesPatch(state, convId, (all) => all.filter((message) => message !== question && !isReply(message))),
    // Its files come behind those that were chosen since.
    ...backInComposerPatch(state, convId, question, true),
  }));
  tellOfLostQuotes(convId, question);
  messagesTakenBack.tell(convId, question);
  return true;
}
