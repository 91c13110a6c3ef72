import { ChevronRight } from "lucide-react";
import { memo, type ReactNode, useState } from "react";
import { MarkdownContent, NearView } from "#src/components/workspace/chat-content/index.ts";
import { useTranslation } from "#src/i18n/index.ts";
import { PartialContentNotice, ProgressiveFooter } from "../reading/progressive-footer.tsx";
import { ProgressiveText } from "../reading/progressive-document.tsx";
import type { WindowedRead } from "../reading/use-windowed-source.ts";
import { MAX_WHOLE_CHARS, type SessionData, type SessionMessage } from "./session-log.ts";
import { momentText } from "#src/utils/moment-text.ts";

type SessionViewProps = {
  data: SessionData;
  read: WindowedRead;
  size: number | undefined;
  scroller: Element | null;
};

/** What was said in an agent's session. It grows while its log is read. */
export function SessionView({ data, read, size, scroller }: SessionViewProps) {
  const { t } = useTranslation();
  const { metadata, instructions, messages } = data;
  const { source, hasEnded, pending, failure, readOn, readAgain } = read;
  const percent = size && source ? Math.min(99, Math.floor((source.loadedBytes / size) * 100)) : 0;
  return (
    <div className="mx-auto max-w-170">
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-4 gap-y-1 text-footnote">
        {metadata.map(([field, text]) => (
          <div key={field} className="contents">
            <dt className="text-tertiary">{t(`preview.session.${field}`)}</dt>
            <dd className="wrap-anywhere">{field === "timestamp" ? timeText(text) : text}</dd>
          </div>
        ))}
      </dl>
      <div className="mt-4 border-y border-line">
        {instructions && <SessionDetails title={t("preview.session.instructions")} content={instructions} />}
        <SessionDetails title={t("preview.session.raw")} raw={{ read, size, scroller }} />
      </div>
      {inGroups(messages).map((group, at) => (
        <MessageGroup key={at} messages={group} />
      ))}
      {!messages.length && hasEnded && <p className="mt-5 text-secondary">{t("preview.session.empty")}</p>}
      {!hasEnded && (
        <ProgressiveFooter
          scroller={scroller}
          percent={percent}
          pending={pending}
          failure={failure}
          onLoadMore={readOn}
          onReadAgain={readAgain}
        />
      )}
      {source?.truncated && <PartialContentNotice loadedBytes={source.loadedBytes} />}
    </div>
  );
}

function timeText(text: string): string {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) return text;
  return momentText(time);
}

const KNOWN_ROLES = { user: "user", assistant: "assistant", system: "system", developer: "developer" } as const;
const isKnownRole = (role: string): role is keyof typeof KNOWN_ROLES => Object.hasOwn(KNOWN_ROLES, role);

const CHARS_IN_LINE = 84;
/** What the browser may leave out is cut at its edges, and code hangs out by its own padding. */
const OUTDENT = "-mx-(--column-inset) px-(--column-inset)";
const GROUP = 40;

const inGroups = (messages: readonly SessionMessage[]): SessionMessage[][] =>
  Array.from({ length: Math.ceil(messages.length / GROUP) }, (_, at) => messages.slice(at * GROUP, (at + 1) * GROUP));

/** A long session has thousands of messages. The browser lays out those near the view only. */
const MessageGroup = memo(
  ({ messages }: { messages: readonly SessionMessage[] }) => {
    const lines = messages.reduce((sum, { text }) => sum + 2 + Math.ceil(text.length / CHARS_IN_LINE), 0);
    return (
      <div className={OUTDENT} style={{ contentVisibility: "auto", containIntrinsicSize: `40rem auto ${lines}lh` }}>
        {messages.map((message, at) => (
          <Message key={at} {...message} />
        ))}
      </div>
    );
  },
  ({ messages: before }, { messages }) => before.length === messages.length && before[0] === messages[0],
);

const Message = memo(({ role, timestamp, text }: SessionMessage) => {
  const { t } = useTranslation();
  return (
    <article className="mt-6">
      <header className="mb-1 flex items-baseline gap-2 text-footnote">
        <h3 className="font-medium">{isKnownRole(role) ? t(`preview.session.role.${role}`) : role}</h3>
        {timestamp && <time className="text-tertiary tabular-nums">{timeText(timestamp)}</time>}
      </header>
      <NearView className={OUTDENT} text={text} height={`${Math.ceil(text.length / CHARS_IN_LINE)}lh`}>
        {() => <MarkdownContent content={text} typography="chat" untrustedExternalContent />}
      </NearView>
    </article>
  );
});

type SessionDetailsProps = {
  title: string;
  content?: string;
  /** The file's own text, as far as it was read. */
  raw?: Pick<SessionViewProps, "read" | "size" | "scroller">;
};

/** A part that is there for a press. Closed, it holds nothing, so a search can't see into it. */
export function SessionDetails({ title, content = "", raw }: SessionDetailsProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <details
      open={isOpen}
      className="group border-line not-first:border-t"
      data-preview-find-limited={isOpen ? undefined : ""}
      onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
    >
      <summary
        data-preview-find-ignore=""
        className="flex h-9 cursor-pointer list-none items-center gap-2 text-footnote font-medium"
      >
        <ChevronRight className="size-4 text-rest transition-transform group-open:rotate-90" aria-hidden />
        {title}
      </summary>
      {isOpen && <div className="pb-4">{raw ? <RawText {...raw} /> : <Outside text={content} />}</div>}
    </details>
  );
}

const Outside = ({ text }: { text: string }): ReactNode => (
  <MarkdownContent content={text} typography="chat" untrustedExternalContent />
);

function RawText({ read, size, scroller }: NonNullable<SessionDetailsProps["raw"]>) {
  const windows = read.source?.windows ?? [];
  const length = windows.reduce((sum, text) => sum + text.length, 0);
  return (
    <div className="markdown">
      {!read.hasEnded || length > MAX_WHOLE_CHARS ? (
        <ProgressiveText read={read} size={size} scroller={scroller} isCode />
      ) : (
        <pre className="whitespace-pre-wrap wrap-anywhere">{windows.join("")}</pre>
      )}
    </div>
  );
}
