import { create } from "zustand";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { addLeaving, isLeaving, type LeavingMessage } from "./leaving.ts";
import { keepLeaving } from "./leaving-kept.ts";

/** By composer: what is no draft, such as a first blank, or words that came before their chat was found. */
type LooseTexts = Readonly<Record<string, string>>;

const useLooseTexts = create<{ loose: LooseTexts }>(() => ({ loose: {} }));

/** Stands for a composer whose chat is still being found. */
const NOWHERE = "";

// A blank mustn't hide what others have put into the draft since: dictated words, or a message that came back.
const shownText = (draft = "", loose = ""): string => (loose.trim() === "" ? draft || loose : loose);

/** What a composer shows. */
export const getComposerText = (key = NOWHERE): string =>
  shownText(useDraftStore.getState().draftsByConv[key], useLooseTexts.getState().loose[key]);

export function useComposerText(key = NOWHERE): string {
  const loose = useLooseTexts((state) => state.loose[key]);
  return useDraftStore(({ draftsByConv }) => shownText(draftsByConv[key], loose));
}

const together = <Result>(act: () => Result): Result => useDraftStore.getState().together(act);

/** False when it can't be kept for the next page. */
export function setComposerText(key = NOWHERE, text: string, isTyped = false): boolean {
  const isKept = key !== NOWHERE && useDraftStore.getState().setDraft(key, text, undefined, isTyped);
  const { [key]: before, ...others } = useLooseTexts.getState().loose;
  if (text !== "" && (!isKept || text.trim() === "")) useLooseTexts.setState({ loose: { ...others, [key]: text } });
  else if (before !== undefined) useLooseTexts.setState({ loose: others });
  return isKept;
}

/** Texts that stand in one composer, those that were written earlier first. */
const inOrder = (earlier: string, later: string): string => (later ? `${earlier}\n${later}` : earlier);

/** By composer: what has come back to it while later messages were still on their way. */
const returned = new Map<string, string>();

/** What has come back stands before what was typed since, in the order in which it was sent. */
function withReturned(key: string, text: string): string {
  const typed = getComposerText(key);
  const before = returned.get(key);
  const isThere = before !== undefined && `${typed}\n`.startsWith(`${before}\n`);
  const back = isThere ? `${before}\n${text}` : text;
  returned.set(key, back);
  return inOrder(back, isThere ? typed.slice(before.length + 1) : typed);
}

/**
 * The message goes out of the composer, but not out of this computer. The result says whether it has arrived, and which
 * composer gets back what was written if it hasn't: the message itself begins with the skills that it asks for.
 */
export function sendFromComposer(message: LeavingMessage, written: string, isWritten = true) {
  const { composer, text } = message;
  const letGo = together(() => {
    if (isWritten) setComposerText(composer, "");
    return keepLeaving(composer, text);
  });
  const end = addLeaving(message);
  return (arrived: boolean, home = composer, left = written): void => {
    together(() => {
      if (letGo(arrived) && !arrived) setComposerText(home, withReturned(home, left));
    });
    end();
    if (!isLeaving(composer)) returned.delete(home);
  };
}

/** What was typed in one composer goes on in another one, before what waits there. */
export function moveComposerText(from: string | undefined, to: string): void {
  const text = getComposerText(from);
  if (!text) return;
  const there = getComposerText(to);
  together(() => {
    setComposerText(to, inOrder(text, there));
    setComposerText(from, "");
  });
}
