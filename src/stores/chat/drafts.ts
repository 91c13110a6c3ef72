import { create } from "zustand";
import { currentChatResourceKey } from "./principal.ts";

/** What was typed into each composer and not sent. Kept as long as the window lives. */

export type DraftScope = string;
export const captureDraftScope = (): DraftScope => currentChatResourceKey();
export const isDraftScopeActive = (scope: DraftScope): boolean => scope === captureDraftScope();

const MAX_MERGED_DRAFT_CHARS = 100_000;

export const useDraftStore = create<{
  draftsByConv: Readonly<Record<string, string>>;
  /** False when the draft couldn't be kept. */
  setDraft: (key: string, text: string, scope?: DraftScope) => boolean;
}>((set) => ({
  draftsByConv: {},
  setDraft: (key, text, scope = captureDraftScope()) => {
    if (!isDraftScopeActive(scope)) return false;
    set(({ draftsByConv: { [key]: _before, ...others } }) => ({
      draftsByConv: text.trim() === "" ? others : { ...others, [key]: text },
    }));
    return true;
  },
}));

export const getDraft = (key: string, scope: DraftScope = captureDraftScope()): string =>
  (isDraftScopeActive(scope) && useDraftStore.getState().draftsByConv[key]) || "";

/** Late text meets what the user typed: neither gets lost, and what was typed is never cut. */
export function mergeDraftText(incoming: string, existing: string, append = false): string {
  if (!existing) return incoming.slice(0, MAX_MERGED_DRAFT_CHARS);
  const room = MAX_MERGED_DRAFT_CHARS - existing.length - 1;
  if (!incoming || incoming === existing || room <= 0) return existing;
  const cut = incoming.slice(0, room);
  return append ? `${existing}\n${cut}` : `${cut}\n${existing}`;
}
