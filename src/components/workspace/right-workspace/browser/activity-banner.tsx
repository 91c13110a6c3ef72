import { useEffect, useState } from "react";
import { useTranslation } from "#src/i18n/computer.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { knownToolOf } from "#src/utils/chat/timeline/views/tool-names.ts";
import { useBrowserHostStore } from "#src/stores/pc-node/index.ts";

/** Whether the turn that runs is at a step in a browser, wherever that is. */
export function isBrowsing(messages: readonly Message[] = []): boolean {
  const last = messages.findLast(({ role }) => role === "agent" || role === "user");
  if (last?.agentStatus !== "thinking" && last?.agentStatus !== "streaming") return false;
  return (last.activities ?? []).some(
    (step) => step.kind === "tool" && step.tool.status === "running" && knownToolOf(step.tool.name) === "browser",
  );
}

/** Says that the agent is at work in the page. It lies on it, so the page never moves under the user's mouse. */
export function AgentBrowserActivityBanner({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("computer");
  const isBusyHere = useBrowserHostStore(({ pages }) => pages[sessionId]?.busy ?? false);
  const isBusyThere = useChatStore(({ messagesByConv }) => isBrowsing(messagesByConv[sessionId]));
  const isBusy = isBusyHere || isBusyThere;
  // Between two steps of an agent it stays.
  const [isShown, setShown] = useState(isBusy);
  if (isBusy && !isShown) setShown(true);
  useEffect(() => {
    if (isBusy) return;
    const timer = setTimeout(() => setShown(false), 2500);
    return () => clearTimeout(timer);
  }, [isBusy]);
  if (!isShown) return null;
  return (
    <p
      role="status"
      className="pointer-events-none absolute bottom-2 left-2 flex items-center gap-2 rounded-control bg-elevated px-2 py-1 text-caption text-secondary shadow-control"
    >
      <span aria-hidden className="size-1.5 bg-lamp" />
      {t("page.working")}
    </p>
  );
}
