import {
  appendToDraft,
  captureDraftScope,
  isCurrentWriter,
  isDraftScopeActive,
  withDictated,
} from "#src/stores/chat/drafts/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getComposerText, setComposerText } from "./composer-text.ts";

export type VoiceDraftTarget = {
  key: string;
  isCurrent: () => boolean;
  /** False when the words couldn't be put there. */
  append: (text: string) => boolean;
};

/**
 * Where dictated words go: into the composer in which dictating began, wherever the user is by then. A connection that
 * was lost meanwhile, or another device, takes nothing from them.
 */
export function captureVoiceDraftTarget(key: string, scope = captureDraftScope()): VoiceDraftTarget {
  const isCurrent = () => {
    const { deletedInSight, locallyDeletedSessionIds } = useChatStore.getState();
    // What is written in a deleted chat that is still on screen goes into the next one.
    return isCurrentWriter(scope) && (!locallyDeletedSessionIds.includes(key) || deletedInSight[key] !== undefined);
  };
  const append = (words: string) => {
    if (!isDraftScopeActive(scope)) return appendToDraft(key, words, scope);
    // What stands there may be no draft yet.
    const text = withDictated(getComposerText(key), words);
    setComposerText(key, text);
    // Words that can't be kept for the next page stand there all the same. Another try would write them twice.
    return getComposerText(key) === text;
  };
  return { key, isCurrent, append: (words) => isCurrent() && append(words) };
}
