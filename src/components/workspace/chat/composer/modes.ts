import { useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { useContractMismatchStore } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { type ChatComposerState, getChatComposerState } from "#src/stores/chat/turn-intent.ts";

/** How the agent is to take the next message: plan first, or work on it until it is reached. */
export type ChosenMode = "plan" | "goal";

/** The mode that a message was written in. */
export const modeOf = ({ goal, responseMode }: Message): ChosenMode | undefined =>
  goal ? "goal" : responseMode === "plan" ? "plan" : undefined;

export const useComposerState = (conversationId: string | null): ChatComposerState =>
  useChatStore(
    useShallow(({ turnIdBySession, messagesByConv }) =>
      getChatComposerState(turnIdBySession.get(conversationId ?? ""), messagesByConv[conversationId ?? ""]),
    ),
  );

/** The device speaks another version: the chat can be read, not written. */
export const useIsReadOnly = (): boolean => useContractMismatchStore(({ mismatch }) => mismatch !== null);

export function useChosenMode(composerKey: string | undefined, canChoose: boolean) {
  const [chosen, setChosen] = useState<{ composerKey: string | undefined; mode: ChosenMode }>();
  const mode = canChoose && chosen?.composerKey === composerKey ? chosen?.mode : undefined;
  const selectComposerMode = (next: ChosenMode, enabled = true): boolean => {
    if (!canChoose) return false;
    if (enabled) setChosen({ composerKey, mode: next });
    else if (mode === next) setChosen(undefined);
    return true;
  };
  return { mode, selectComposerMode, clearMode: () => setChosen(undefined) };
}

/** Whether the device lets a text change the course of a running turn. */
export const useCanSteer = (conversationId: string | null): boolean =>
  useChatStore(({ capabilitiesByConv }) => {
    const { steer, steerLifecycle } = capabilitiesByConv[conversationId ?? ""] ?? {};
    return steer === true && steerLifecycle === true;
  });
