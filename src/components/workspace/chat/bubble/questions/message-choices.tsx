import { type ComponentProps, type ComponentType, useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { chips } from "../../cards/card-data.ts";
import { type Chip, OptionChips, SuggestionChips } from "../../cards/choice-chips.tsx";
import { useMessageContext } from "../surroundings.ts";
import { choiceState } from "./choice-state.ts";
import { type ReplyPath, tellOfRefusal } from "./reply-path.ts";
import { OPTION_KEY, scriptChoicesOf } from "./script-choices.ts";

type MessageChoicesProps = {
  message: Message;
  replies: ReplyPath;
  /** Whether choices stand here, told which message has taken one. */
  belongs: (by: string | undefined) => boolean;
};

/** Answers that the agent offers. */
export function MessageChoices({ message, replies, belongs }: MessageChoicesProps) {
  const script = useMemo(() => scriptChoicesOf(message), [message]);
  const onSelect = async ({ label }: Chip) => {
    try {
      await replies.prepareCardReply().send(label);
    } catch (error) {
      tellOfRefusal(error);
    }
  };
  const shared = { message, belongs, onSelect };
  return (
    <>
      <Choices
        {...shared}
        look={OptionChips}
        question={script?.question}
        chips={script?.choices.map((choice, at) => ({ id: String(at), label: choice[OPTION_KEY] }))}
      />
      <Choices {...shared} look={OptionChips} chips={chips(message.optionChips)} />
      <Choices
        {...shared}
        look={SuggestionChips}
        chips={chips([...(message.suggestions ?? []), ...(message.chips ?? [])])}
      />
    </>
  );
}

type ChoicesProps = Pick<MessageChoicesProps, "message" | "belongs"> &
  Pick<ComponentProps<typeof OptionChips>, "onSelect"> & {
    look: ComponentType<ComponentProps<typeof OptionChips>>;
    question?: string | undefined;
    chips: Chip[] | undefined;
  };

function Choices({ message, belongs, onSelect, look: Look, question, chips = [] }: ChoicesProps) {
  const { conversationId } = useMessageContext();
  const offer = Look === SuggestionChips ? "suggestions" : "answers";
  const choice = useChatStore(
    useShallow(({ messagesByConv }) => {
      const messages = chips.length > 0 ? messagesByConv[conversationId ?? ""] : undefined;
      const labels = chips.map(({ label }) => label);
      return messages && choiceState(message, messages, labels, offer);
    }),
  );
  if (!choice || choice.state === "closed") return null;
  const taken = choice.state === "chosen" ? choice : undefined;
  if (!belongs(taken?.by)) return null;
  return (
    <div className="grid grid-cols-1 gap-2 pl-(--column-inset)">
      {question && <p className="text-body">{question}</p>}
      <Look key={question} chips={chips} chosen={taken?.answer} onSelect={onSelect} />
    </div>
  );
}
