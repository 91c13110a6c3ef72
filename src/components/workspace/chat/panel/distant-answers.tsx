import { CalendarClock } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { t as translate } from "#src/i18n/profile.ts";
import { agentPushKindEnabledInPreferences } from "#src/services/notifications/preferences.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { isAsking, useTurnStateStore } from "#src/stores/chat/turn-state.ts";
import { type AgentTurnNotice, agentTurns } from "#src/stores/notifications/agent-turns.ts";
import { useWishes } from "#src/stores/notifications/wishes.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { useOpenConversation } from "../../layout/feed/use-open-conversation.ts";

/** Whoever is called away from their work needs a moment to understand it. */
const REPORT_MS = 15_000;

type End = "answered" | "asks" | "failed";

/** An open chat speaks for itself, unless something lies over it. */
const speaksForItself = (conversationId: string): boolean =>
  [...document.querySelectorAll<HTMLElement>("[data-answer-notice]")].some(
    (notice) => notice.dataset["answerNotice"] === conversationId && !notice.closest("[inert]"),
  );

/**
 * Tells who can't see the list of chats what has become of one that isn't open. What a scheduled task writes there is seen, too:
 * it may be what the user wanted to be reminded of.
 */
export function DistantAnswers() {
  const { t } = useTranslation("chat");
  const [said, setSaid] = useState({ text: "", count: 0 });
  const tell = useEffectEvent((agentId: string | undefined, conversationId: string, end: End) => {
    // Elsewhere the system's notices tell of it.
    if (!agentId || !document.hasFocus() || speaksForItself(conversationId)) return;
    const agent = useWorkspaceStore.getState().agents.find(({ id }) => id === agentId)?.name;
    if (agent === undefined) return;
    const listed = useChatStore.getState().conversationsByAgent[agentId];
    const title = listed?.find(({ id }) => id === conversationId)?.title ?? "";
    const answered = title ? t("session.answered", { agent, title }) : t("panel.answered", { agent });
    const text = end === "answered" ? answered : withCommas([agent, ...(title ? [title] : []), t(`session.${end}`)]);
    setSaid(({ count }) => ({ text, count: count + 1 }));
  });
  const openConversation = useOpenConversation();
  const tellReport = useEffectEvent(({ agentId, sessionId, sourceId, words }: AgentTurnNotice) => {
    const isListed = useWorkspaceStore.getState().agents.some(({ id }) => id === agentId);
    const isWanted = agentPushKindEnabledInPreferences("agent.cron", useWishes.getState().items ?? []);
    // Elsewhere the system tells of it, where there is one that does.
    const isToldOutside = desktop()?.notifications !== undefined && !document.hasFocus();
    if (!isListed || !isWanted || isToldOutside || speaksForItself(sessionId)) return;
    notify.info(words || translate("profile:notifications.templates.cron.title"), {
      id: `report-${sourceId}`,
      icon: <CalendarClock />,
      duration: REPORT_MS,
      action: { label: t("session.open"), onClick: () => void openConversation(agentId, sessionId) },
    });
  });
  useEffect(() => {
    const heard = new BoundedMap<string, true>();
    return agentTurns.add((turn) => {
      if (turn.kind === "agent.cron") return tellReport(turn);
      const { agentId, sessionId, sourceId, outcome } = turn;
      // The device tells of a failure, and then of the end of the same turn.
      if (!heard.has(sourceId)) tell(agentId, sessionId, outcome === "failed" ? "failed" : "answered");
      heard.set(sourceId, true);
    });
  }, []);
  useEffect(() => {
    // A lost connection takes the phases along, and brings them back: that is no other question.
    const asking = new Set([...useTurnStateStore.getState().turnPhaseBySession.keys()].filter(isAsking));
    return useTurnStateStore.subscribe(({ turnPhaseBySession, agentBySession }, before) => {
      if (turnPhaseBySession === before.turnPhaseBySession) return;
      for (const [id, { phase }] of turnPhaseBySession)
        if (phase !== "clarify") asking.delete(id);
        else if (!asking.has(id)) {
          asking.add(id);
          tell(agentBySession.get(id), id, "asks");
        }
    });
  }, []);
  return (
    <p role="status" className="sr-only">
      {/* The same words once more are news, too. */}
      <span key={said.count}>{said.text}</span>
    </p>
  );
}
