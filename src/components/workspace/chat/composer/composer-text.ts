import { create } from "zustand";
import { useDraftStore } from "#src/stores/chat/drafts/index.ts";
import { withLeaving, withoutLeaving } from "./leaving-texts.ts";

type ComposerTexts = {
  /** By composer: what is on its way to becoming a message. */
  leaving: Readonly<Record<string, readonly string[]>>;
  /** By composer: what is no draft, such as a first blank, or words that came before their chat was found. */
  loose: Readonly<Record<string, string>>;
};

const useComposerTexts = create<ComposerTexts>(() => ({ leaving: {}, loose: {} }));

/** Stands for a composer whose chat is still being found. */
const NOWHERE = "";
const NONE: readonly string[] = [];

function textIn(texts: ComposerTexts, drafts: Readonly<Record<string, string>>, key: string): string {
  const loose = texts.loose[key] ?? "";
  // A blank mustn't hide what others have put into the draft since: dictated words, or a message that came back.
  return loose.trim() === "" ? withoutLeaving(drafts[key] ?? "", texts.leaving[key] ?? NONE) || loose : loose;
}

/** What a composer shows. */
export const getComposerText = (key = NOWHERE): string =>
  textIn(useComposerTexts.getState(), useDraftStore.getState().draftsByConv, key);

export function useComposerText(key = NOWHERE): string {
  const texts = useComposerTexts();
  return useDraftStore(({ draftsByConv }) => textIn(texts, draftsByConv, key));
}

/** What was sent from a composer and is no message yet. */
export const useLeavingTexts = (key = NOWHERE): readonly string[] =>
  useComposerTexts(({ leaving }) => leaving[key] ?? NONE);

/** False when it can't be kept for the next page. */
export function setComposerText(key = NOWHERE, text: string): boolean {
  const { leaving, loose } = useComposerTexts.getState();
  const isKept = key !== NOWHERE && useDraftStore.getState().setDraft(key, withLeaving(leaving[key] ?? NONE, text));
  const { [key]: before, ...others } = loose;
  if (text !== "" && (!isKept || text.trim() === "")) useComposerTexts.setState({ loose: { ...others, [key]: text } });
  else if (before !== undefined) useComposerTexts.setState({ loose: others });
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

type Leaving = {
  /** False for a text that doesn't stand in the composer. */
  isWritten: boolean;
  /** The text with the skills that it asks for, as the next page finds it after a crash. */
  words: string;
};

/**
 * The text goes out of sight, but not out of the draft. The result says whether it has become a message, and which
 * composer gets it back if it hasn't.
 */
export function sendFromComposer(key: string, text: string, { isWritten, words }: Leaving) {
  const change = (leaving: readonly string[], typed: string) => {
    useComposerTexts.setState((texts) => ({ leaving: { ...texts.leaving, [key]: leaving } }));
    setComposerText(key, typed);
  };
  const leavingNow = () => useComposerTexts.getState().leaving[key] ?? NONE;
  change([...leavingNow(), words], isWritten ? "" : getComposerText(key));
  return (arrived: boolean, home = key): void => {
    if (!arrived && home !== key) setComposerText(home, withReturned(home, text));
    const leaving = leavingNow().toSpliced(leavingNow().indexOf(words), 1);
    change(leaving, !arrived && home === key ? withReturned(key, text) : getComposerText(key));
    if (leaving.length === 0) returned.delete(home);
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
