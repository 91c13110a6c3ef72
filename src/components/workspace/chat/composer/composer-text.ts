import { create } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { addLeaving, type LeavingMessage, leavingTexts, useLeaving, withLeaving, withoutLeaving } from "./leaving.ts";

/** By composer: what is no draft, such as a first blank, or words that came before their chat was found. */
type LooseTexts = Readonly<Record<string, string>>;

const useLooseTexts = create<{ loose: LooseTexts }>(() => ({ loose: {} }));

/** Stands for a composer whose chat is still being found. */
const NOWHERE = "";

// A blank mustn't hide what others have put into the draft since: dictated words, or a message that came back.
const shownText = (draft = "", loose = "", leaving: readonly string[]): string =>
  loose.trim() === "" ? withoutLeaving(draft, leaving) || loose : loose;

/** What a composer shows. */
export const getComposerText = (key = NOWHERE): string =>
  shownText(useDraftStore.getState().draftsByConv[key], useLooseTexts.getState().loose[key], leavingTexts(key));

export function useComposerText(key = NOWHERE): string {
  const leaving = useLeaving(useShallow((state) => leavingTexts(key, state)));
  const loose = useLooseTexts((state) => state.loose[key]);
  return useDraftStore(({ draftsByConv }) => shownText(draftsByConv[key], loose, leaving));
}

/** False when it can't be kept for the next page. */
export function setComposerText(key = NOWHERE, text: string): boolean {
  const isKept = key !== NOWHERE && useDraftStore.getState().setDraft(key, withLeaving(leavingTexts(key), text));
  const { [key]: before, ...others } = useLooseTexts.getState().loose;
  if (text !== "" && (!isKept || text.trim() === "")) useLooseTexts.setState({ loose: { ...others, [key]: text } });
  else if (before !== undefined) useLooseTexts.setState({ loose: others });
  return isKept;
}

/** By composer: what has come back to it while later messages were still on their way. */
const returned = new Map<string, string>();

/** What has come back stands before what was typed since, in the order in which it was sent. */
function withReturned(key: string, text: string): string {
  const typed = getComposerText(key);
  const before = returned.get(key);
  const isThere = before !== undefined && `${typed}\n`.startsWith(`${before}\n`);
  const back = isThere ? `${before}\n${text}` : text;
  returned.set(key, back);
  return withLeaving([back], isThere ? typed.slice(before.length + 1) : typed);
}

/**
 * The message goes out of sight, but not out of the draft. The result says whether it has arrived, and which composer
 * gets back what was written if it hasn't: the message itself begins with the skills that it asks for.
 */
export function sendFromComposer(message: LeavingMessage, written: string, isWritten = true) {
  const { composer } = message;
  const typed = isWritten ? "" : getComposerText(composer);
  const end = addLeaving(message);
  setComposerText(composer, typed);
  return (arrived: boolean, home = composer): void => {
    if (!arrived && home !== composer) setComposerText(home, withReturned(home, written));
    const left = !arrived && home === composer ? withReturned(composer, written) : getComposerText(composer);
    end();
    setComposerText(composer, left);
    if (leavingTexts(composer).length === 0) returned.delete(home);
  };
}

/** What was typed in one composer goes on in another one, before what waits there. */
export function moveComposerText(from: string | undefined, to: string): void {
  const text = getComposerText(from);
  if (!text) return;
  const there = getComposerText(to);
  setComposerText(to, there ? withLeaving([text], there) : text);
  setComposerText(from, "");
}
