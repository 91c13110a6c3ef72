import type { AgentNavigationTarget } from "#shared/agent-session.ts";
import { desktop } from "#src/utils/desktop.ts";

let stopListening: (() => void) | undefined;

/** Listens to the host's wishes to see a turn. There is one listener for each page. */
export function startAgentSessionNavigation(
  resourceKey: () => string,
  conversation: (target: AgentNavigationTarget) => Promise<void>,
): () => void {
  stopListening?.();
  let isStopped = false;
  const { agentNavigation, agentWorkbench } = desktop() ?? {};
  // In an older host the wishes come from a workbench, of which nothing else may start any more.
  agentWorkbench
    ?.setEnabled?.(false)
    .catch((error: unknown) => console.warn("[agent-navigation] retired island shutdown failed", error));
  const unsubscribe = (agentNavigation ?? agentWorkbench)?.onNavigate?.((target) => {
    const resource = resourceKey();
    const show = async () => {
      await Promise.resolve();
      // What was meant for another account or device isn't here.
      if (!isStopped && resourceKey() === resource) await conversation(target);
    };
    show().catch((error: unknown) => console.warn("[agent-navigation] conversation navigation failed", error));
  });
  const stop = () => {
    isStopped = true;
    unsubscribe?.();
  };
  stopListening = stop;
  return stop;
}
