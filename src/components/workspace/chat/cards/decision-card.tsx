import { type ReactNode, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { ChatCard, ChatCardActions } from "../../chat-content/card/chat-card.tsx";

type Key = "confirm" | "cancel";

type DecisionCardProps = {
  icon: ReactNode;
  title: string;
  /** What will happen, in full. */
  children: ReactNode;
  labels: Record<Key, string>;
  /** What is said once it is decided. */
  outcomes: Record<Key, string>;
  /** Decided already, as the conversation tells it. */
  decided?: Key | undefined;
  onAction: Partial<Record<Key, () => Promise<unknown>>>;
  /** Words for a failure that names its cause to the user. */
  reasonOf?: ((error: unknown) => string | undefined) | undefined;
};

/** Something that only happens when the user says so, and then once. */
export function DecisionCard(props: DecisionCardProps) {
  const { icon, title, children, labels, outcomes, decided, onAction, reasonOf } = props;
  const { t } = useTranslation("chat");
  const [submitting, setSubmitting] = useState<Key>();
  const [own, setOwn] = useState<Key>();
  const [error, setError] = useState<string>();
  const isBusy = useRef(false);
  const resolved = decided ?? own;

  const act = async (key: Key) => {
    if (isBusy.current || resolved) return;
    isBusy.current = true;
    setSubmitting(key);
    setError(undefined);
    try {
      await onAction[key]?.();
      setOwn(key);
    } catch (cause) {
      console.warn("[chat] a card's action failed:", cause);
      setError(reasonOf?.(cause) ?? t("card.actionFailed"));
    } finally {
      isBusy.current = false;
      setSubmitting(undefined);
    }
  };
  const buttons = (["cancel", "confirm"] as const).map((key) => ({
    label: labels[key],
    variant: key === "confirm" ? ("primary" as const) : ("secondary" as const),
    loading: submitting === key,
    disabled: submitting !== undefined,
    onClick: () => void act(key),
  }));
  return (
    <ChatCard icon={icon} title={title} footer={!resolved && <ChatCardActions actions={buttons} />}>
      {children}
      {resolved && (
        <p role="status" className="mt-2 text-tertiary">
          {outcomes[resolved]}
        </p>
      )}
      {error && (
        <p role="alert" className="mt-2 text-error">
          {error}
        </p>
      )}
    </ChatCard>
  );
}

/** The things that a decision is about, all of them. */
export const ConcernedPaths = ({ paths }: { paths: readonly string[] }) => (
  <ul className="mt-1.5 grid max-h-45 gap-1 overflow-y-auto text-footnote text-primary">
    {paths.map((path) => (
      <li key={path} className="wrap-anywhere">
        {path}
      </li>
    ))}
  </ul>
);
