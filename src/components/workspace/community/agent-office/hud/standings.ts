import { useMemo } from "react";
import { useTranslation } from "#src/i18n/community.ts";
import { type OfficeAgent, type OfficeAgentState, statesAtWork } from "../domain/office-agent.ts";
import { officeActivityText, officeStateText } from "../state-text.ts";
import type { OfficeAgentWork } from "../jobs/projection.ts";
import { endingOfNews, type OfficeNews } from "./news.ts";

/** How an agent stands with the user. All lists of the office say the same of it. */
export interface OfficeStanding {
  agent: OfficeAgent;
  /** What it is at. How its work has ended stays until the user has seen it. */
  state: OfficeAgentState;
  text: string;
  /** There is something for the user. */
  isNews: boolean;
}

interface Sources {
  agents: readonly OfficeAgent[];
  work: ReadonlyMap<string, OfficeAgentWork>;
  news: OfficeNews;
  /** What each figure is doing, by agent. */
  activities: ReadonlyMap<string, string> | undefined;
}
export function useOfficeStandings({ agents, work, news, activities }: Sources): readonly OfficeStanding[] {
  const { t } = useTranslation("community");
  return useMemo(
    () =>
      agents.map((agent): OfficeStanding => {
        const { id, state: now } = agent;
        const [latest] = news.get(id) ?? [];
        const ended = endingOfNews(news.get(id));
        const isAtWork = statesAtWork.has(now);
        const state = now === "clarify" ? now : ended === "error" ? ended : isAtWork ? now : (ended ?? now);
        const { question, currentStep } = work.get(id) ?? {};
        const said = latest && (latest.lastMessage || latest.title);
        const text = {
          clarify: question || said,
          done: said,
          idle: said || officeActivityText(t, activities?.get(id)),
          error: undefined,
          thinking: currentStep,
          tool: currentStep,
          replying: currentStep,
        }[state];
        const isNews = state === "clarify" || state === "error" || (latest !== undefined && !isAtWork);
        return { agent, state, text: text || officeStateText(t, { ...agent, state }), isNews };
      }),
    [t, agents, work, news, activities],
  );
}
