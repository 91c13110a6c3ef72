import { useMemo } from "react";
import { isAttachmentComplete } from "#src/stores/chat/attachments.ts";
import { attachmentsShownIn, isSameAttachment } from "#src/stores/chat/composer-attachments.ts";
import { agentOfComposer } from "#src/utils/chat/composer-keys.ts";
import { quotedRefsEqual } from "#src/utils/chat/converters/quotes.ts";
import type { ChosenMode } from "#src/stores/chat/kept/sent-modes.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { textsMoved } from "#src/stores/chat/taken-back.ts";
import type { MessageAttachment, QuotedRef } from "#src/utils/chat/timeline/records.ts";
import { type LeavingMessage, useLeaving } from "./leaving.ts";
import { composerSkills, withSkills } from "./capabilities/use-composer-skills.ts";
import { restoreMode, sendMode, takeMode } from "./modes.ts";

type Files = readonly MessageAttachment[];
type Leaving = readonly LeavingMessage[];

const filesOf = (leaving: Leaving): Files => leaving.flatMap(({ files }) => files);
const isLeaving = (leaving: Leaving, quote: QuotedRef) =>
  leaving.some(({ quotes }) => quotes.some((one) => quotedRefsEqual([one], [quote])));

const without = (files: Files, leaving: Files): Files =>
  leaving.length > 0 ? files.filter((file) => !leaving.some((one) => isSameAttachment(one, file))) : files;

export function useStayingFiles(files: Files): Files {
  const { messages } = useLeaving();
  return useMemo(() => without(files, filesOf(messages)), [files, messages]);
}

/** Tells which of the chosen quotes are still there for the next message. */
export function useIsStayingQuote(): (quote: QuotedRef) => boolean {
  const { messages } = useLeaving();
  return (quote) => !isLeaving(messages, quote);
}

/** What goes with a message. What is chosen from now on belongs to the next one. */
export function takeAlong(composer: string, written: string, mode: ChosenMode | undefined) {
  const modeIsGone = mode && sendMode(composer);
  const skills = composerSkills.take(composer);
  const [chat, { messages }] = [useChatStore.getState(), useLeaving.getState()];
  const files = without(attachmentsShownIn(chat, composer), filesOf(messages)).filter(isAttachmentComplete);
  // A file that stood before the words has left a blank there.
  const words = files.length > 0 ? written.replace(/^ +/, "") : written;
  return {
    text: skills ? withSkills(words, skills) : words,
    files,
    quotes: (chat.pendingQuotesByConv[composer] ?? []).filter((quote) => !isLeaving(messages, quote)),
    /** `home` is the composer that gets back what no message was made of. */
    settle: (arrived: boolean, home: string): void => {
      modeIsGone?.();
      if (arrived) return;
      // Its text is there, too. What was chosen since for another chat stays.
      if (home !== composer) useChatStore.getState().moveComposerAttachments(composer, home, files);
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

textsMoved.add((from, to) => {
  restoreMode(to, takeMode(from));
  // Another agent may not have them.
  if (agentOfComposer(from) === agentOfComposer(to)) composerSkills.restore(to, composerSkills.take(from));
});
