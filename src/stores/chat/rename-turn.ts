import { rekeyDeliveryReceipt } from "./delivery/receipts.ts";
import { attachTurnObserver, takeTurnObserver } from "./observers.ts";
import { useChatStore } from "./store.ts";
import { mapChanged, withChanges } from "#src/utils/chat/timeline/changes.ts";
import { turnFeedback } from "./turn-feedback.ts";
import { noteTurn, type TurnOwner } from "./turn-record.ts";
import { isUserMessage, messagesPatch, turnPatch } from "./turns.ts";

/**
 * From now on the turn goes by the name that the device knows it by, wherever something is kept of it. It may have
 * counted as over under that name: its first copy seemed to be lost.
 */
export function renameTurn(owner: TurnOwner, from: string, to: string): void {
  const { convId, msgId } = owner;
  noteTurn(from, { owner: undefined });
  noteTurn(to, { owner, endedUntil: undefined });
  attachTurnObserver(to, takeTurnObserver(from));
  rekeyDeliveryReceipt(from, to);
  turnFeedback.rekeyTurnFeedback(from, to, convId);
  const isOwner = isUserMessage(msgId);
  useChatStore.setState((state) => ({
    ...(state.turnIdBySession.get(convId) === from && turnPatch(state, convId, to)),
    ...messagesPatch(state, convId, (messages) =>
      mapChanged(messages, (one) => (one.turnId === from || isOwner(one) ? withChanges(one, { turnId: to }) : one)),
    ),
  }));
}
