import { useMemo } from "react";
import { create } from "zustand";
import { isAttachmentComplete } from "#src/stores/chat/attachments.ts";
import { attachmentsShownIn, isSameAttachment } from "#src/stores/chat/composer-attachments.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { MessageAttachment } from "#src/stores/chat/timeline/records.ts";
import { composerSkills } from "./capabilities/use-composer-skills.ts";
import { type ChosenMode, restoreMode, takeMode } from "./modes.ts";

type Files = readonly MessageAttachment[];

/**
 * Files whose message is on its way. Their composer keeps them until it stands in its conversation, as neither a refusal
 * nor a crash may lose them, but doesn't show them any more.
 */
const useLeaving = create<{ messages: readonly { text: string; files: Files }[] }>(() => ({ messages: [] }));

const filesOf = ({ messages }: ReturnType<typeof useLeaving.getState>): Files => messages.flatMap(({ files }) => files);

const without = (files: Files, leaving: Files): Files =>
  leaving.length > 0 ? files.filter((file) => !leaving.some((one) => isSameAttachment(one, file))) : files;

export function useStayingFiles(files: Files): Files {
  const leaving = useLeaving();
  return useMemo(() => without(files, filesOf(leaving)), [files, leaving]);
}

/** The files that are on their way with that text. */
export const useLeavingFiles = (text: string): Files | undefined =>
  useLeaving(({ messages }) => messages.find((one) => one.text === text)?.files);

/** What goes with a message beside its text. What is chosen from now on belongs to the next one. */
export function takeAlong(composer: string, text: string, mode: ChosenMode | undefined) {
  if (mode) takeMode(composer);
  const skills = composerSkills.take(composer);
  const shown = attachmentsShownIn(useChatStore.getState(), composer);
  const files = without(shown, filesOf(useLeaving.getState())).filter(isAttachmentComplete);
  const message = { text, files };
  useLeaving.setState(({ messages }) => ({ messages: [...messages, message] }));
  return {
    skills: skills?.skills ?? [],
    files,
    /** `home` is the composer that gets back what no message was made of. */
    settle: (arrived: boolean, home: string): void => {
      useLeaving.setState(({ messages }) => ({ messages: messages.filter((one) => one !== message) }));
      if (arrived) return;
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
