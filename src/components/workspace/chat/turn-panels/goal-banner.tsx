import { Pause, Play, Target, X } from "lucide-react";
import { useEffect, useState } from "react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { useGoalStateStore } from "#src/stores/chat/goal-state.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { type GoalChange, runGoalControl, useStopGoalQuestion } from "../composer/goal-control.ts";
import { ComposerStatusBanner } from "./composer-status-banner.tsx";

const control =
  "grid size-6 cursor-pointer place-items-center rounded-chip text-rest hover:bg-fill-hover hover:text-primary";

type GoalBannerProps = { agentId: string; conversationId: string };

/** What the agent works towards, over as many turns as it takes, and the ways to hold it up. */
export function GoalBanner({ agentId, conversationId }: GoalBannerProps) {
  const { t } = useTranslation("chat");
  const goal = useGoalStateStore(({ goalBySession }) => goalBySession.get(conversationId));
  const turnId = useChatStore(({ turnIdBySession }) => turnIdBySession.get(conversationId));
  useEffect(() => useGoalStateStore.getState().recall(conversationId, turnId), [conversationId, turnId]);
  const isSureToStop = useStopGoalQuestion();
  const [isBusy, setBusy] = useState(false);
  if (goal?.state !== "running" && goal?.state !== "paused") return null;
  const isPaused = goal.state === "paused";
  const { goal_text: text, round, max_rounds: most } = goal;
  const change = async (action: GoalChange) => {
    if (action === "clear" && !(await isSureToStop())) return;
    setBusy(true);
    await runGoalControl(agentId, conversationId, action);
    setBusy(false);
  };
  return (
    <ComposerStatusBanner testId="goal-banner" className="flex items-center gap-2 pl-3.75 text-footnote text-secondary">
      <Target className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
      <span className="min-w-0 flex-1 truncate" title={text}>
        {text ?? t("composer.mode.goal")}
      </span>
      <span role="status" className="shrink-0 text-tertiary tabular-nums">
        {isPaused ? t("goal.paused") : round && most ? t("goal.round", { round, most }) : null}
      </span>
      <IconTooltipButton
        label={t(isPaused ? "slashCommands.goal-resume" : "slashCommands.goal-pause")}
        className={control}
        busy={isBusy}
        onClick={() => void change(isPaused ? "resume" : "pause")}
      >
        {isPaused ? (
          <Play className="size-3.5" strokeWidth={1.75} />
        ) : (
          <Pause className="size-3.5" strokeWidth={1.75} />
        )}
      </IconTooltipButton>
      <IconTooltipButton
        label={t("slashCommands.goal-stop")}
        className={control}
        busy={isBusy}
        onClick={() => void change("clear")}
      >
        <X className="size-3.5" strokeWidth={1.75} />
      </IconTooltipButton>
    </ComposerStatusBanner>
  );
}
