import { type RefObject, useEffect, useState } from "react";
import { useChatStore } from "#src/stores/chat/store.ts";
import { moveComposerText } from "./composer-text.ts";
import { moveChosen } from "./taken-along.ts";

/**
 * The draft that the composer shows. When the first message has made a chat, what was typed and chosen since goes on in that
 * chat, before the page shows it. `composerId` stays the same meanwhile, and differs between composers.
 */
export function useDraftKey(given: string | undefined) {
  const [successor, setSuccessor] = useState<{ of: string | undefined; key: string }>();
  const draftKey = successor?.of === given ? successor?.key : given;
  // The page shows the chat now. The composer that it began in is free for the next one.
  if (successor && successor.of !== given) setSuccessor(undefined);
  const [shown, setShown] = useState({ key: draftKey, composerId: 0 });
  if (shown.key !== draftKey) setShown({ key: draftKey, composerId: shown.composerId + 1 });
  useEffect(() => {
    // Words can come before the chat that they are for.
    if (draftKey) moveComposerText(undefined, draftKey);
  }, [draftKey]);
  const carryOnIn = (key: string, withText = true) => {
    if (withText) moveComposerText(draftKey, key);
    if (draftKey) moveChosen(draftKey, key);
    setSuccessor({ of: given, key });
    setShown(({ composerId }) => ({ key, composerId }));
  };
  return { draftKey, composerId: shown.composerId, carryOnIn };
}

/** Others may ask for the keyboard's focus in a composer. */
export function useComposerFocusRequest(
  draftKey: string | undefined,
  editor: RefObject<Pick<HTMLElement, "focus"> | null>,
): void {
  const isAsked = useChatStore(({ composerFocusRequest }) => composerFocusRequest?.composerKey === draftKey);
  useEffect(() => {
    if (!isAsked || !draftKey) return;
    editor.current?.focus();
    useChatStore.setState({ composerFocusRequest: null });
  }, [isAsked, draftKey, editor]);
}
