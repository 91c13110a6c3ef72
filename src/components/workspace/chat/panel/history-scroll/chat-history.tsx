import {
  memo,
  type ReactNode,
  type Ref,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";
import {
  readChatScrollMemory,
  useChatScrollMemoryStore,
  writeChatScrollMemory,
} from "#src/stores/chat/view-state/scroll-memory.ts";
import { useConversationSearchStore } from "#src/stores/conversation-search/index.ts";
import { chatDisclosureTurnKey } from "#src/stores/chat/view-state/turn-key.ts";
import { readableText } from "#src/utils/chat-text/readable-text.ts";
import { historyMessageIncludesSourceId } from "#src/utils/chat/timeline/history-sources.ts";
import { PlainText } from "../../../chat-content/markdown/plain-text.tsx";
import { BackToEnd } from "../../motion/back-to-end.tsx";
import { ReadingPlace } from "./reading-place.ts";
import { ROW_ID, useDrawnRows } from "./use-drawn-rows.ts";

export type ChatHistoryHandle = {
  /** Shows the newest message, and what comes after it. */
  toEnd: () => void;
  /** Brings a message to the middle of the view, or the beginning of a long one to its top. False when the list doesn't have it. */
  reveal: (messageId: string) => boolean;
};

type ChatHistoryProps = {
  /** Whose place is remembered. Another conversation needs another list: give it a key. */
  scope: ChatViewScope | undefined;
  /** At least one. */
  messages: readonly Message[];
  /** Must stay the same function while rows needn't be drawn anew. */
  renderMessage: (message: Message) => ReactNode;
  /** Called near the edges, again and again; undefined when the conversation has no more there. */
  loadOlder: (() => void) | undefined;
  loadNewer: (() => void) | undefined;
  /** Puts the newest messages in the place of the others, for a way back that is too long to be scrolled. */
  loadTail?: (() => Promise<unknown>) | undefined;
  /** Stands below the last message. */
  footer?: ReactNode;
  ref?: Ref<ChatHistoryHandle>;
};

/** Nearer than this to its edge, in heights of the view, the next page is asked for. */
const NEXT_PAGE = 1.5;

async function showFoundWords(place: ReadingPlace, ...found: [query: string, row: Element, view: Element]) {
  const { moves } = place;
  const { showFoundWords } = await import("./found-words.ts");
  if (place.moves === moves && showFoundWords(...found)) place.stay();
}

/** The messages of one conversation in their scrolling view. */
export function ChatHistory(props: ChatHistoryProps) {
  const { scope, messages, renderMessage, loadOlder, loadNewer, loadTail, footer, ref } = props;
  const { t } = useTranslation("chat");
  const scroller = useRef<HTMLDivElement>(null);
  const column = useRef<HTMLDivElement>(null);
  const place = useRef<ReadingPlace>(null);
  const [isAway, setAway] = useState(false);
  const [saved] = useState(() => readChatScrollMemory(scope));
  const [start] = useState(() => placeOf(messages, saved?.following ? null : saved?.anchor));
  const { parts, below, look, lookNow, wanted, drawAround, drawAll } = useDrawnRows(messages, scroller, start?.at);

  const pages = useEffectEvent(() => {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = scroller.current ?? {};
    if (clientHeight === 0) return;
    if (scrollTop < NEXT_PAGE * clientHeight) loadOlder?.();
    if (scrollHeight - scrollTop - clientHeight < NEXT_PAGE * clientHeight) loadNewer?.();
  });
  const begin = useEffectEvent(
    (scroller: HTMLElement) => new ReadingPlace(scroller, start ? saved : undefined, setAway),
  );
  const update = useEffectEvent((place: ReadingPlace) => {
    place.messages = messages;
    place.canFollow = loadNewer === undefined;
  });
  const remember = useEffectEvent((generation: number) => {
    if (place.current) writeChatScrollMemory(scope, place.current.position, generation);
  });

  useLayoutEffect(() => {
    const [view, content] = [scroller.current!, column.current!];
    const own = begin(view);
    place.current = own;
    update(own);
    const { generation } = useChatScrollMemoryStore.getState();
    own.life.add(() => remember(generation));
    const onScroll = () => {
      lookNow();
      pages();
    };
    const onHide = () => remember(generation);
    view.addEventListener("scroll", onScroll, { passive: true });
    window.addEventListener("pagehide", onHide);
    window.addEventListener("beforeprint", drawAll);
    own.settle();
    look();
    let frame = 0;
    // Comes after every change of the layout and before it is painted.
    const sizes = new ResizeObserver(() => {
      own.settle();
      cancelAnimationFrame(frame);
      if (wanted()) frame = requestAnimationFrame(lookNow);
    });
    sizes.observe(view);
    sizes.observe(content);
    // Who scrolls only then has the browser make a further picture for the event of that, with each line of an answer.
    const words = new MutationObserver(() => {
      if (own.isFollowing) own.settle();
    });
    words.observe(content, { childList: true, characterData: true, subtree: true });
    own.life.add(() => {
      words.disconnect();
      cancelAnimationFrame(frame);
      view.removeEventListener("scroll", onScroll);
      window.removeEventListener("pagehide", onHide);
      window.removeEventListener("beforeprint", drawAll);
      sizes.disconnect();
    });
    return () => own.life.end();
  }, [look, lookNow, wanted, drawAll]);
  useLayoutEffect(() => {
    if (place.current) update(place.current);
  });
  useEffect(() => pages());

  const reveal = useCallback(
    (messageId: string) => {
      const at = messages.findIndex(({ id }) => id === messageId);
      if (at < 0) return false;
      // The wish mostly comes from an effect, and nothing can be drawn before that has ended.
      queueMicrotask(() => {
        drawAround(at);
        const row = document.getElementById(ROW_ID + messageId);
        const view = scroller.current;
        if (!row || !view) return;
        row.scrollIntoView({ block: row.offsetHeight > view.clientHeight ? "start" : "center" });
        place.current?.stay();
        const { query, pressed } = useConversationSearchStore.getState();
        if (pressed === undefined) return;
        useConversationSearchStore.setState({ pressed: undefined });
        if (place.current && historyMessageIncludesSourceId(messages[at]!, `hist-${pressed}`))
          showFoundWords(place.current, query, row, view).catch(() => {});
      });
      return true;
    },
    [messages, drawAround],
  );
  const toEnd = async (smooth = false) => {
    if (loadNewer) {
      await loadTail?.();
      await new Promise(requestAnimationFrame);
    }
    place.current?.follow({ smooth: smooth && !loadNewer });
  };
  useImperativeHandle(ref, () => ({ toEnd: () => void toEnd(), reveal }));

  return (
    // The ring stands above what fades the messages out under it.
    <div className="relative min-h-0 flex-1 after:pointer-events-none after:absolute after:inset-0 after:z-1 after:-outline-offset-3 after:outline-ring has-[>:focus-visible]:after:outline-3">
      <div
        ref={scroller}
        data-chat-history=""
        role="region"
        aria-label={t("panel.messages")}
        // The keyboard scrolls what has the focus.
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
        tabIndex={0}
        // At the end the view follows; elsewhere the browser keeps what is read where it is. What the keyboard comes to
        // stands clear of the edges, where words fade out.
        className="h-full scroll-py-6 overflow-x-hidden overflow-y-auto px-[calc(1.5rem-var(--scrollbar,0px))] [scrollbar-gutter:stable_both-edges] outline-none data-following:[overflow-anchor:none]"
      >
        <div ref={column} className="relative mx-auto max-w-(--column) pt-4 pb-2">
          {loadOlder && (
            <p className="mb-4 hidden px-(--column-inset) text-footnote print:block">{t("panel.notPrinted")}</p>
          )}
          {/* Named by what follows it, so that it is never a message that is moved: that would lose what is marked in it. */}
          {parts.flatMap(({ rows, above, passing }) => [
            <div
              key={`above ${rows[0]?.id}`}
              data-undrawn=""
              className="[overflow-anchor:none]"
              style={{ height: above }}
            />,
            ...rows.map((message) => (
              <MessageRow
                key={message.id}
                message={message}
                render={passing?.isPlain ? renderPlain : renderMessage}
                height={passing?.heightOf(message)}
              />
            )),
          ])}
          <div data-undrawn="" className="[overflow-anchor:none]" style={{ height: below }} />
          {footer}
        </div>
      </div>
      <BackToEnd isShown={isAway} onClick={() => void toEnd(true)} />
    </div>
  );
}

const renderPlain = (message: Message) => (
  <div className="markdown">
    <PlainText text={readableText(message)} />
  </div>
);

type MessageRowProps = {
  message: Message;
  render: (message: Message) => ReactNode;
  /** It takes no other room than this. */
  height?: number | undefined;
};

const MessageRow = memo(({ message, render, height }: MessageRowProps) => (
  <div
    id={ROW_ID + message.id}
    data-chat-message-row=""
    data-chat-reading-id={readingIdOf(message)}
    style={height === undefined ? undefined : { height, overflow: "clip" }}
  >
    {render(message)}
  </div>
));

/** Where a remembered message is now. After a restart its id may be another one, its reading id isn't. */
function placeOf(messages: readonly Message[], anchor: { messageId: string; stableId?: string } | null | undefined) {
  if (!anchor) return undefined;
  const at = messages.findIndex(
    (message) =>
      message.id === anchor.messageId || (anchor.stableId !== undefined && readingIdOf(message) === anchor.stableId),
  );
  return at < 0 ? undefined : { at };
}

const readingIdOf = (message: Message): string =>
  message.role === "user" ? (message.clientMsgId ?? message.id) : chatDisclosureTurnKey(message);
