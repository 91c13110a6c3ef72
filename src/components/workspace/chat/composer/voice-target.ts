import { captureDraftScope, getDraft, isDraftScopeActive, useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { captureChatSendSource } from "#src/stores/chat/send/source.ts";
import { useChatStore } from "#src/stores/chat/store.ts";

export type VoiceDraftTarget = {
  key: string;
  isCurrent: () => boolean;
  /** False when the words couldn't be put there. */
  append: (text: string) => boolean;
};

/** Where dictated words go: into the composer in which dictating began, wherever the user is by then. */
export function captureVoiceDraftTarget(key: string): VoiceDraftTarget {
  const scope = captureDraftScope();
  const isSameSource = captureChatSendSource(key);
  const isCurrent = () =>
    isSameSource() && isDraftScopeActive(scope) && !useChatStore.getState().locallyDeletedSessionIds.includes(key);
  const append = (text: string) => {
    if (!isCurrent()) return false;
    const draft = getDraft(key, scope);
    const gap = draft && !/\s$/.test(draft) ? " " : "";
    return useDraftStore.getState().setDraft(key, draft + gap + text, scope);
  };
  return { key, isCurrent, append };
}
