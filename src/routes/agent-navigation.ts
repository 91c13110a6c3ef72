import type { RegisteredRouter } from "@tanstack/react-router";
import { startAgentSessionNavigation } from "#src/services/reveal-agent-session/navigation.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";

/** Features of the host can ask this page to show one turn of a conversation. Few pages are ever asked. */
export const followAgentNavigation = (router: RegisteredRouter): (() => void) =>
  startAgentSessionNavigation(currentChatResourceKey, async (target) => {
    const resource = currentChatResourceKey();
    const { showAgentSession } = await import("#src/components/workspace/layout/handoffs/show-agent-session.ts");
    // Another account or device may have come meanwhile.
    if (currentChatResourceKey() === resource) await showAgentSession(router, target);
  });
