import { useContext, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { isConnecting, selectIsConnected, selectRefusal, useConnectionStore } from "#src/stores/connection/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { DeviceLookupDone } from "../gate/automatic-connection.ts";

const hasAny = (byAgent: object) => Object.keys(byAgent).length > 0;

/** Asks again for whatever is missing: the agents, or their conversations. */
function loadAgain(): void {
  const { agents, fetchAgents } = useWorkspaceStore.getState();
  const { fetchSessionsForAgents } = useChatStore.getState();
  void (agents.length ? fetchSessionsForAgents(agents.map(({ id }) => id)) : fetchAgents());
}

export function ComingConversations() {
  const { t } = useTranslation("chat");
  return (
    <div role="status" aria-label={t("feed.loading")} className="mt-11 flex flex-col gap-5 px-3 py-2.5">
      {["w-3/5", "w-4/5", "w-1/2", "w-2/3"].map((width) => (
        <Skeleton key={width} className={`h-3.5 ${width}`} />
      ))}
    </div>
  );
}

/** Nothing is listed. Says whether that will change, and how. */
export function NoConversations() {
  const { t } = useTranslation("chat");
  const lookupDone = useContext(DeviceLookupDone);
  const isConnected = useConnectionStore(selectIsConnected);
  const isComing = useConnectionStore(
    // Later tries run again and again, and what is wrong stays on show meanwhile.
    ({ phase, connectionIntent }) => connectionIntent === "connect" && isConnecting(phase),
  );
  const refusal = useConnectionStore(selectRefusal);
  const isLoadingAgents = useWorkspaceStore((state) => state.loadingAgents);
  const isLoading = useChatStore((state) => hasAny(state.sessionsLoadingByAgent));
  const hasNoAgents = useWorkspaceStore((state) => state.agentsLoadedDeviceSn !== null && !state.agents.length);
  const isKnown = useChatStore((state) => hasAny(state.sessionsFetchedAtByAgent)) || hasNoAgents;
  const isUnderWay = isLoading || isLoadingAgents;
  const haveAgentsFailed = useWorkspaceStore((state) => state.agentsFailure !== "");
  const hasFailed = useChatStore((state) => state.hasListFailed) || haveAgentsFailed;
  // The lists are asked for again by themselves, too, and who reads the note shouldn't lose it each time.
  const [wasRead, setRead] = useState(false);
  if (isConnected && !isKnown && (wasRead || !isUnderWay)) {
    return (
      // Between connecting and asking there is a moment in which nothing has failed yet, a long one on a busy computer.
      <div
        role="status"
        className={cn(
          "mt-5 px-3 text-footnote text-secondary",
          hasFailed
            ? "animate-[come-late_var(--motion-small)_1s_both]"
            : "animate-[come-late_var(--motion-small)_10s_both]",
        )}
        onAnimationEnd={() => setRead(true)}
      >
        <p>{t("feed.failed")}</p>
        <Button
          variant="outline"
          size="sm"
          className="mt-3"
          busy={isUnderWay}
          onClick={() => {
            setRead(true);
            loadAgain();
          }}
        >
          {t("feed.retry")}
        </Button>
      </div>
    );
  }
  if (isUnderWay || isComing || (!lookupDone && !isConnected)) return <ComingConversations />;
  return (
    <p className="mt-5 px-3 text-footnote text-tertiary">{isConnected ? t("feed.empty") : refusal || t("feed.away")}</p>
  );
}
