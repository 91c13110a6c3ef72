import {
  type AriaAttributes,
  type ClipboardEvent,
  type KeyboardEvent,
  type RefCallback,
  useImperativeHandle,
  useRef,
} from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { hasLongLine } from "#src/utils/long-line.ts";
import { isLongText } from "../../chat-content/long-text.tsx";
import { useWaitingReferences, type WaitingReferences } from "./inline-editor/use-waiting-references.ts";
import { breakLine } from "./send-key.ts";
import { useEditHistory } from "./use-edit-history.ts";
import { useFreeFocus } from "./use-free-focus.ts";

type EditorProps = {
  /** Differs between composers, whose texts have nothing in common. */
  composerId: number;
  text: string;
  placeholder: string;
  readOnly: boolean;
  /** More room, for the first message of a chat. */
  roomy: boolean;
  /** To the list that the text has opened. */
  ties: AriaAttributes | undefined;
  onText: (text: string) => void;
  onKeyDown: (event: KeyboardEvent<HTMLTextAreaElement>) => void;
  onPaste: (event: ClipboardEvent<HTMLTextAreaElement>) => void;
  /** Told where the text was left. */
  onLeave: (caret: number) => void;
  /** Whether a word is being put together that isn't written yet. */
  onComposing: (isComposing: boolean) => void;
  waiting: WaitingReferences;
  ref: RefCallback<Pick<HTMLElement, "focus">>;
};

/** Finding the direction of each paragraph takes seconds in a very long one, with every key. */
const FINDS_DIRECTION = "[unicode-bidi:plaintext]";

/** Where the message is written. It grows with the text. */
export function Editor(props: EditorProps) {
  const {
    composerId,
    text,
    placeholder,
    readOnly,
    roomy,
    ties,
    onText,
    onKeyDown,
    onPaste,
    onLeave,
    onComposing,
    waiting,
    ref,
  } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  useWaitingReferences(field, text, waiting);
  const focus = () => field.current?.focus();
  useImperativeHandle(ref, () => ({ focus }));
  useFreeFocus(focus);
  const onEdited = useEditHistory(field, composerId, text, onText);
  return (
    <textarea
      ref={field}
      data-chat-composer=""
      data-route-focus-anchor=""
      aria-label={placeholder}
      {...ties}
      rows={1}
      className={cn(
        "field-sizing-content block max-h-[min(40vh,320px)] w-full resize-none bg-transparent px-2 text-body outline-none placeholder:truncate",
        !isLongText(text) && FINDS_DIRECTION,
        hasLongLine(text) && "whitespace-pre",
        roomy ? "min-h-[2lh]" : "min-h-[1lh]",
      )}
      placeholder={placeholder}
      readOnly={readOnly}
      onChange={({ nativeEvent }) => onEdited(nativeEvent)}
      onKeyDown={(event) => {
        onKeyDown(event);
        breakLine(event);
      }}
      onPaste={(event) => {
        onPaste(event);
        // The browser lays out what it puts in before anybody hears of it.
        const isLong = isLongText(event.clipboardData.getData("text/plain"));
        if (isLong && !event.defaultPrevented) event.currentTarget.classList.remove(FINDS_DIRECTION);
      }}
      onCompositionStart={() => onComposing(true)}
      onCompositionEnd={() => onComposing(false)}
      onBlur={({ target }) => onLeave(target.selectionStart)}
    />
  );
}
