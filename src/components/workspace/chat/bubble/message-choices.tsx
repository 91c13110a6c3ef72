import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { chips } from "../cards/card-data.ts";
import { type Chip, OptionChips, SuggestionChips } from "../cards/choice-chips.tsx";
import { reasonOfReply, type ReplyPath } from "./reply-path.ts";
import { isLatestUnansweredChoiceSource, OPTION_KEY, parseScriptChoices } from "./script-choices.ts";
import { useMessageContext } from "./surroundings.ts";

/** Answers that the agent offers. Whether one was given is read from the conversation, so it survives a reload. */
export function MessageChoices({ message, replies }: { message: Message; replies: ReplyPath }) {
  const { conversationId } = useMessageContext();
  const script = useMemo(() => scriptChoicesOf(message), [message]);
  const suggestions = chips([...(message.suggestions ?? []), ...(message.chips ?? [])]) ?? [];
  const options = chips(message.optionChips) ?? [];
  const hasChoices = script !== undefined || suggestions.length > 0 || options.length > 0;
  const { isOpen, answer } = useChatStore(
    useShallow(({ messagesByConv }) => {
      const messages = hasChoices ? messagesByConv[conversationId ?? ""] : undefined;
      const at = messages?.findIndex(({ id }) => id === message.id) ?? -1;
      const next = at < 0 ? undefined : messages?.slice(at + 1).find(({ userStatus }) => userStatus !== "failed");
      return {
        isOpen: isLatestUnansweredChoiceSource(messages, message.id),
        answer: next?.role === "user" ? next.content : undefined,
      };
    }),
  );
  if (!hasChoices) return null;
  const onSelect = async ({ label }: Chip) => {
    try {
      return await replies.prepareCardReply().send(label);
    } catch (error) {
      console.warn("[chat] the choice wasn't taken:", reasonOfReply(error) ?? error);
      return false;
    }
  };
  const offer = (list: readonly Chip[]) => isOpen || list.some(({ label }) => label === answer);
  const scripted = script?.choices.map((choice, at) => ({ id: String(at), label: choice[OPTION_KEY] })) ?? [];
  return (
    <div className="grid gap-2 pl-(--column-inset)">
      {script && isOpen && <p className="text-body">{script.question}</p>}
      {[scripted, options].map(
        (list, at) =>
          list.length > 0 &&
          offer(list) && (
            <OptionChips key={at === 0 ? "script" : "options"} chips={list} chosen={answer} onSelect={onSelect} />
          ),
      )}
      {suggestions.length > 0 && offer(suggestions) && (
        <SuggestionChips chips={suggestions} chosen={answer} onSelect={onSelect} />
      )}
    </div>
  );
}

const scriptChoicesOf = ({ activities = [] }: Message) => {
  const last = activities.findLast((row) => row.kind === "tool");
  return last?.kind === "tool" ? parseScriptChoices(last.tool.output ?? last.tool.displayResult?.summary) : undefined;
};
