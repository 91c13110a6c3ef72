import { useMemo } from "react";
import { create } from "zustand";
import { isAttachmentComplete } from "#src/stores/chat/attachments.ts";
import { attachmentsShownIn, isSameAttachment } from "#src/stores/chat/composer-attachments.ts";
import { quotedRefsEqual } from "#src/stores/chat/converters/quotes.ts";
import type { ChosenMode } from "#src/stores/chat/kept/sent-modes.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { MessageAttachment, QuotedRef } from "#src/stores/chat/timeline/records.ts";
import { composerSkills, withSkills } from "./capabilities/use-composer-skills.ts";
import { restoreMode, sendMode, takeMode } from "./modes.ts";

type Files = readonly MessageAttachment[];
type Quotes = readonly QuotedRef[];
type Leaving = { messages: readonly { text: string; files: Files; quotes: Quotes }[] };

/**
 * What belongs to a message on its way. Its composer keeps that until the message stands in its conversation, as neither
 * a refusal nor a crash may lose it, but doesn't show it any more.
 */
const useLeaving = create<Leaving>(() => ({ messages: [] }));

const filesOf = ({ messages }: Leaving): Files => messages.flatMap(({ files }) => files);
const isLeaving = ({ messages }: Leaving, quote: QuotedRef) =>
  messages.some(({ quotes }) => quotes.some((one) => quotedRefsEqual([one], [quote])));

const without = (files: Files, leaving: Files): Files =>
  leaving.length > 0 ? files.filter((file) => !leaving.some((one) => isSameAttachment(one, file))) : files;

export function useStayingFiles(files: Files): Files {
  const leaving = useLeaving();
  return useMemo(() => without(files, filesOf(leaving)), [files, leaving]);
}

/** What is on its way with that text. */
export const useLeavingMessage = (text: string): Leaving["messages"][number] | undefined =>
  useLeaving(({ messages }) => messages.find((one) => one.text === text));

/** Tells which of the chosen quotes are still there for the next message. */
export function useIsStayingQuote(): (quote: QuotedRef) => boolean {
  const leaving = useLeaving();
  return (quote) => !isLeaving(leaving, quote);
}

/** What goes with a message. What is chosen from now on belongs to the next one. */
export function takeAlong(composer: string, written: string, mode: ChosenMode | undefined) {
  const modeIsGone = mode && sendMode(composer);
  const skills = composerSkills.take(composer);
  const [chat, leaving] = [useChatStore.getState(), useLeaving.getState()];
  const message = {
    text: withSkills(written, skills?.skills ?? []),
    files: without(attachmentsShownIn(chat, composer), filesOf(leaving)).filter(isAttachmentComplete),
    quotes: (chat.pendingQuotesByConv[composer] ?? []).filter((quote) => !isLeaving(leaving, quote)),
  };
  useLeaving.setState(({ messages }) => ({ messages: [...messages, message] }));
  return {
    ...message,
    /** `home` is the composer that gets back what no message was made of. */
    settle: (arrived: boolean, home: string): void => {
      useLeaving.setState(({ messages }) => ({ messages: messages.filter((one) => one !== message) }));
      modeIsGone?.();
      if (arrived) return;
      // Its text is there, too. What was chosen since for another chat stays.
      if (home !== composer) useChatStore.getState().moveComposerAttachments(composer, home, message.files);
      restoreMode(home, mode);
      composerSkills.restore(home, skills);
    },
  };
}

/** What was chosen in one composer goes on in another one. */
export function moveChosen(from: string, to: string): void {
  restoreMode(to, takeMode(from));
  composerSkills.restore(to, composerSkills.take(from));
  useChatStore.getState().moveComposerAttachments(from, to);
}
