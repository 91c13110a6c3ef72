import { type RefObject, useEffect } from "react";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import type { ChatInputHandle } from "../../composer/chat-input.tsx";

type Offer = { text: string; resource: string; agentId: string | undefined };

let offer: Offer | undefined;

/**
 * For features that open a new chat with a text: call this, then go to the chat with `prompt` in the address. An
 * address alone, which anyone can write, puts nothing into the composer.
 */
export function offerLandingPrompt(text: string, agentId?: string): void {
  offer = { text, resource: currentChatResourceKey(), agentId };
}

/** Puts an offered text into an empty composer. Nothing is sent. */
export function useLandingPrompt(
  prompt: string | undefined,
  agentId: string,
  composer: RefObject<ChatInputHandle | null>,
  onConsumed: (() => void) | undefined,
): void {
  useEffect(() => {
    if (prompt === undefined) return;
    const isMeant =
      offer?.text === prompt &&
      offer.resource === currentChatResourceKey() &&
      (offer.agentId === undefined || offer.agentId === agentId);
    if (isMeant && composer.current) {
      if (composer.current.getText().trim() === "" && !composer.current.setText(prompt)) return;
      composer.current.focus();
      offer = undefined;
    }
    onConsumed?.();
  }, [prompt, agentId, composer, onConsumed]);
}
