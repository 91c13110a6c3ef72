import { type KeyboardEvent, useEffect, useEffectEvent, useRef } from "react";
import { endingKey } from "#src/components/ui/ending-key.ts";
import { Input } from "#src/components/ui/input.tsx";
import { useTranslation } from "#src/i18n/content.ts";

export type RenameState = { path: string; value: string; isDir: boolean; busy: boolean; error: string | null };

type RenameInputProps = Omit<RenameState, "path"> & {
  onChange: (value: string) => void;
  onCommit: () => void;
  onCancel: () => void;
};

/** Everything but the ending is chosen: that seldom changes. */
function focusWithRenameSelection(field: HTMLInputElement, isDir: boolean): void {
  const dot = isDir ? -1 : field.value.lastIndexOf(".");
  field.focus({ preventScroll: true });
  field.setSelectionRange(0, dot > 0 ? dot : field.value.length);
}

const isInTree = (element: Element | null): boolean =>
  element?.closest("[data-context-tree],[data-context-search-results]") != null;

/** The name of an entry, while it is being changed in its place. */
export function ContextTreeRenameInput(props: RenameInputProps) {
  const { value, isDir, busy, error, onChange, onCommit, onCancel } = props;
  const { t } = useTranslation("content");
  const field = useRef<HTMLInputElement>(null);
  const isCancelled = useRef(false);
  const takeFocus = useEffectEvent((now: Pick<RenameState, "busy" | "error">) => {
    // The first letter of the next try ends the error, and mustn't be chosen and written over by the second one.
    const isWriting = now.error === null && document.activeElement === field.current;
    if (field.current && !now.busy && !isWriting) focusWithRenameSelection(field.current, isDir);
  });
  // A name that was refused is to be changed.
  useEffect(() => takeFocus({ busy, error }), [busy, error]);

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    const ending = endingKey(event);
    if (ending === "keep") field.current?.blur();
    if (ending === "drop") {
      isCancelled.current = true;
      onCancel();
    }
  };
  const onBlur = ({ relatedTarget }: { relatedTarget: EventTarget | null }) => {
    const next = relatedTarget instanceof Element ? relatedTarget : null;
    if (isCancelled.current || busy) return;
    // A menu or another row of the tree takes the focus only in passing.
    if (next?.closest("[role=menu]")) setTimeout(() => field.current?.isConnected && field.current.focus());
    else if (isInTree(next)) field.current?.focus();
    else onCommit();
  };
  const stop = (event: { stopPropagation: () => void }) => event.stopPropagation();
  return (
    <Input
      ref={field}
      data-tree-rename="true"
      data-rename-dir={isDir || undefined}
      aria-label={t("actions.rename")}
      aria-invalid={error !== null || undefined}
      title={error ?? undefined}
      disabled={busy}
      value={value}
      className="h-7 min-w-0 flex-1 px-2"
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={onBlur}
      onMouseDown={stop}
      onClick={stop}
      onDoubleClick={stop}
    />
  );
}
