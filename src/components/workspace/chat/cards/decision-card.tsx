import { type ReactNode, useRef, useState } from "react";
import { ReadContext, useReading, useToBeRead } from "#src/components/ui/agreeing/to-be-read.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { formatConcernedPath } from "#src/utils/device-files/display-path.ts";
import { ChatCard, ChatCardActions, WHOLE_TITLE } from "../../chat-content/card/chat-card.tsx";
import { useScrollEdgeFade } from "../timeline/use-scroll-edge-fade.ts";
import { widestFirst } from "./concerned-places.ts";
import { useReadablePath } from "./readable-path.ts";

type Key = "confirm" | "cancel";

/**
 * What became of a decision. "early": the agent hasn't come to its question yet. "answered": in other words than
 * the card's, such as those of another language; they stand below it. `by` is the message that answers.
 */
export type DecisionOutcome =
  | { state: "open" | "early" | "lapsed" }
  | { state: "decided"; decision: Key; by?: string }
  | { state: "answered"; by: string };

type DecisionCardProps = {
  icon: ReactNode;
  title: ReactNode;
  /** All that is decided on. With anything else a press that was on its way counts no more. */
  about: string;
  /** What will happen, in full. */
  children: ReactNode;
  labels: Record<Key, string>;
  /** What is confirmed can't simply be taken back. */
  isDangerous?: boolean;
  /** It isn't known yet what would be confirmed. */
  isUnknown?: boolean;
  /** What is said once it is decided. */
  outcomes: Record<Key, string>;
  /** Leads on from there. */
  afterwards?: ReactNode;
  /** What the conversation tells of it. Nothing else counts: an answer that doesn't get out leaves it open. */
  outcome: DecisionOutcome;
  onAction: Partial<Record<Key, () => Promise<unknown>>>;
  /** Words for a failure that names its cause to the user. */
  reasonOf?: ((error: unknown) => string | undefined) | undefined;
};

/** Something that only happens when the user says so, and then once. */
export function DecisionCard(props: DecisionCardProps) {
  const { icon, title, about, children, labels, isDangerous = false, outcomes, outcome, onAction, reasonOf } = props;
  const { isUnknown = false, afterwards } = props;
  const { t } = useTranslation("chat");
  const [submitting, setSubmitting] = useState<Key>();
  const [error, setError] = useState<string>();
  const { isRead, tellRead } = useReading();
  const isBusy = useRef(false);
  const isOpen = outcome.state === "open" || outcome.state === "early";

  const act = async (key: Key) => {
    if (isBusy.current || !isOpen) return;
    isBusy.current = true;
    setSubmitting(key);
    setError(undefined);
    try {
      await onAction[key]?.();
    } catch (cause) {
      console.warn("[chat] a card's action failed:", cause);
      setError(reasonOf?.(cause) ?? changeFailureText(cause, t("card.actionFailed")));
    } finally {
      isBusy.current = false;
      setSubmitting(undefined);
    }
  };
  const buttons = (["cancel", "confirm"] as const).map((key) => ({
    label: labels[key],
    variant: key === "cancel" ? ("secondary" as const) : isDangerous ? ("danger" as const) : ("primary" as const),
    loading: submitting === key,
    disabled: submitting !== undefined || outcome.state === "early" || (key === "confirm" && (isUnknown || !isRead)),
    onClick: () => void act(key),
    question: key === "confirm" ? `${about} ${isUnknown} ${isRead}` : undefined,
  }));
  return (
    <ChatCard
      icon={icon}
      title={title}
      titleClassName={WHOLE_TITLE}
      footer={isOpen && <ChatCardActions actions={buttons} />}
    >
      <ReadContext key={about} value={tellRead}>
        {children}
      </ReadContext>
      {!isOpen && outcome.state !== "answered" && (
        <p role="status" className="mt-2 text-tertiary">
          {outcome.state === "decided" ? outcomes[outcome.decision] : t("card.lapsed")} {afterwards}
        </p>
      )}
      {isOpen && !isRead && <p className="mt-2 text-footnote text-tertiary">{t("card.unread")}</p>}
      {error && (
        <p role="alert" className="mt-2 text-error">
          {error}
        </p>
      )}
    </ChatCard>
  );
}

/** A part of what is decided on. A long one scrolls, so that its beginning is in view with the buttons. */
export function ToBeRead({ className, children }: { className?: string; children: ReactNode }) {
  const view = useScrollEdgeFade<HTMLDivElement>();
  useToBeRead(view);
  return (
    <div ref={view} className={cn("max-h-45 overflow-y-auto", className)}>
      {children}
    </div>
  );
}

/** The things that a decision is about, all of them, the widest first. */
export function ConcernedPaths({ paths }: { paths: readonly string[] }) {
  const readable = useReadablePath(formatConcernedPath);
  return (
    <ToBeRead className="not-first:mt-1.5">
      <ul className="grid gap-1 text-footnote text-primary">
        {widestFirst(paths).map((path) => (
          <li key={path} className="wrap-anywhere whitespace-normal" title={path}>
            <ForeignText>{readable(path)}</ForeignText>
          </li>
        ))}
      </ul>
    </ToBeRead>
  );
}
